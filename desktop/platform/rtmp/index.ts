/** The server receives streams and plays them to others; the client sends a stream to the server. */
export { RtmpServer, type RtmpServerOptions } from './server.ts';
export type { PublishSession, Tap } from './publish.ts';
export { forOwnPublisher, ownPublisherEnv } from './own-publisher.ts';
export { forOwnReader } from './own-reader.ts';
export { RtmpPushClient } from './push-client.ts';
export type { MediaKind, MediaMessage } from './media.ts';
