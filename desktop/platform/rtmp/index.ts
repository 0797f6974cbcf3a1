/** RTMP for the rest of the program: the server that takes publishes and feeds readers, and the client that publishes. */
export { RtmpServer, type RtmpServerOptions } from './server.ts';
export type { PublishSession, Tap } from './publish.ts';
export { forOwnPublisher, ownPublisherEnv } from './own-publisher.ts';
export { forOwnReader } from './own-reader.ts';
export { RtmpPushClient } from './push-client.ts';
export type { MediaKind, MediaMessage } from './media.ts';
