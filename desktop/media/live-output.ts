/**
 * Keeps the picture going when the sound of a stream stops, and the sound when the picture stops. By default, ffmpeg
 * would hold back ten seconds, and viewers would see a frozen picture.
 */

/**
 * After a longer wait, the switcher could take the source for lost. After a shorter wait, ffmpeg could fail before the
 * first sound or picture has arrived.
 */
const HELD_BACK_MICROSEC = 2_000_000;

/** The last of `args` must be ffmpeg's output. */
export function forLiveOutput(args: readonly string[]): string[] {
  return [...args.slice(0, -1), '-max_interleave_delta', `${HELD_BACK_MICROSEC}`, ...args.slice(-1)];
}
