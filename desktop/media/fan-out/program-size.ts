/** Reads the width and height of the program's picture from the header of the program's video. */
import { waitFor } from '#platform/os/wait-for.ts';
import type { PublishSession } from '#platform/rtmp/index.ts';
import { pictureSizeIn } from '#shared/irl/flv.ts';
import type { Size } from '#shared/streaming/canvas.ts';

const LIMIT = { withinMs: 2000, everyMs: 100 };

/**
 * Waits a moment for the header that contains the size of the picture. Returns null if no header comes or if it can't
 * be read.
 */
export async function readProgramSize(publish: Pick<PublishSession, 'sequenceHeader'>): Promise<Size | null> {
  await waitFor(() => publish.sequenceHeader('video') !== undefined, LIMIT);
  const header = publish.sequenceHeader('video');
  return (header && pictureSizeIn(header)) ?? null;
}
