/** Reads the first video message of a stream. It tells in which format and size the encoder sends its picture. */
import type { PublishSession } from '#platform/rtmp/index.ts';

/** Calls `read` once, with the content of the first video message. */
export function readFirstVideo(publish: PublishSession, read: (payload: Uint8Array) => void): void {
  const untap = publish.tap(({ kind, payload }) => {
    if (kind !== 'video') return;
    untap();
    read(payload);
  });
}
