/** The first video message of a stream tells the format and the size of the picture. */
import type { PublishSession } from '#platform/rtmp/index.ts';

export function readFirstVideo(publish: PublishSession, read: (payload: Uint8Array) => void): void {
  const untap = publish.tap(({ kind, payload }) => {
    if (kind !== 'video') return;
    untap();
    read(payload);
  });
}
