/**
 * Ties each reader to the media process that started it. An ffmpeg that outlives its media process could otherwise
 * connect to the next media process, and put the program of that process on air unasked.
 */

/** Marks the address of a stream on this process's own server, so that no later process serves the reader. */
export const forOwnReader = (url: string): string => `${url}?reader-of=${process.pid}`;

export function isReaderOfOther(streamName: unknown): boolean {
  const [, pid] = /\?reader-of=(\d+)$/.exec(String(streamName)) ?? [];
  return pid !== undefined && Number(pid) !== process.pid;
}
