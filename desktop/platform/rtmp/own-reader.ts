/**
 * Ties each ffmpeg that sends the program to a destination to the media process that started it. Otherwise an ffmpeg
 * that outlives its media process could connect to the next media process, and put the program of that process on air
 * unasked.
 */

/**
 * Adds the id of this process to a stream's address, for the ffmpegs that this process starts. After a restart, the app
 * refuses every ffmpeg that still uses the old id.
 */
export const forOwnReader = (url: string): string => `${url}?reader-of=${process.pid}`;

export function isReaderOfOther(streamName: unknown): boolean {
  const [, pid] = /\?reader-of=(\d+)$/.exec(String(streamName)) ?? [];
  return pid !== undefined && Number(pid) !== process.pid;
}
