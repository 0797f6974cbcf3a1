/**
 * An ffmpeg that outlives its media process could connect to the next media process, and put the program of that
 * process on air unasked. The address that an ffmpeg reads therefore names the process that has started the ffmpeg.
 */

export const forOwnReader = (url: string): string => `${url}?reader-of=${process.pid}`;

export function isReaderOfOther(streamName: unknown): boolean {
  const [, pid] = /\?reader-of=(\d+)$/.exec(String(streamName)) ?? [];
  return pid !== undefined && Number(pid) !== process.pid;
}
