/** RTMP for the rest of the program: the server that takes publishes and feeds readers, and the client that publishes. */
export { RtmpServer, type PublishSession, type RtmpServerOptions, type Tap } from './server.ts';
export { RtmpPushClient } from './push-client.ts';
export type { MediaKind, MediaMessage } from './media.ts';
