/** The size of the program's picture, read from the header of its video. */
import { waitFor } from '#platform/os/wait-for.ts';
import type { PublishSession } from '#platform/rtmp/index.ts';
import { pictureSizeIn } from '#shared/irl/flv.ts';
import type { Size } from '#shared/streaming/canvas.ts';

const LIMIT = { withinMs: 2000, everyMs: 100 };

/** Null if no header comes within a moment, or if the header can't be read. */
export async function readProgramSize(publish: Pick<PublishSession, 'sequenceHeader'>): Promise<Size | null> {
  await waitFor(() => publish.sequenceHeader('video') !== undefined, LIMIT);
  const header = publish.sequenceHeader('video');
  return (header && pictureSizeIn(header)) ?? null;
}
