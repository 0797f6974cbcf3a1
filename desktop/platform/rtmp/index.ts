/**
 * Offers the RTMP server, which receives streams and plays them to others, and the RTMP client, which sends a stream.
 */
export { RtmpServer, type RtmpServerOptions } from './server.ts';
export type { PublishSession, Tap } from './publish.ts';
export { forOwnPublisher, ownPublisherEnv } from './own-publisher.ts';
export { forOwnReader } from './own-reader.ts';
export { RtmpPushClient } from './push-client.ts';
export type { MediaKind, MediaMessage } from './media.ts';
