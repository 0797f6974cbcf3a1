/**
 * Keeps the readers of one process apart from the next one's. An ffmpeg outlives the process that started it: if it was
 * still connecting when that died, it would find the next process at the same address and put its program on air unasked.
 */

/** The address of a stream on this process's own server, for a reader that no other process is to serve. */
export const forOwnReader = (url: string): string => `${url}?reader-of=${process.pid}`;

export function isReaderOfOther(streamName: unknown): boolean {
  const [, pid] = /\?reader-of=(\d+)$/.exec(String(streamName)) ?? [];
  return pid !== undefined && Number(pid) !== process.pid;
}
