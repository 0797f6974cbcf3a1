/** Reads the width and height of the program's picture from the header of the program's video. */
import { sleep } from '#platform/os/sleep.ts';
import type { PublishSession } from '#platform/rtmp/index.ts';
import { pictureSizeIn } from '#shared/irl/flv.ts';
import type { Size } from '#shared/streaming/canvas.ts';

const LOOK_MS = 100;
const LOOKS = 20;

/**
 * Waits a moment for the header that contains the size of the picture. Returns null if no header comes or if it can't
 * be read.
 */
export async function readProgramSize(publish: Pick<PublishSession, 'sequenceHeader'>): Promise<Size | null> {
  for (let look = 0; look < LOOKS; look++) {
    const header = publish.sequenceHeader('video');
    if (header) return pictureSizeIn(header) ?? null;
    await sleep(LOOK_MS);
  }
  return null;
}
