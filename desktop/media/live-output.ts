/**
 * Keeps the picture going when the sound of a stream stops, and the sound when the picture stops. By default, ffmpeg
 * would hold back ten seconds, and viewers would see a frozen picture.
 */

/**
 * How long ffmpeg waits for missing sound or picture. During a longer wait, the switcher could give up the source.
 * After a shorter wait, ffmpeg could fail because the first sound or picture comes later.
 */
const HELD_BACK_MICROSEC = 2_000_000;

/** Limits how long ffmpeg waits for missing sound or picture. The last of the arguments must be ffmpeg's output. */
export function forLiveOutput(args: readonly string[]): string[] {
  return [...args.slice(0, -1), '-max_interleave_delta', `${HELD_BACK_MICROSEC}`, ...args.slice(-1)];
}
