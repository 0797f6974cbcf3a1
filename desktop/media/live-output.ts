/**
 * Keeps a copied picture going when its sound stops, and the other way round. By default ffmpeg then holds back ten
 * seconds: viewers see a frozen picture, and the switcher a lost source.
 */

/**
 * Must be shorter than the switcher waits for a silent source, and longer than sound and picture ever lie apart: ffmpeg
 * ends if the first sound or picture comes later.
 */
const HELD_BACK_MICROSEC = 2_000_000;

/** Adds the limit to ffmpeg's arguments, the last of which is the output. */
export function forLiveOutput(args: readonly string[]): string[] {
  return [...args.slice(0, -1), '-max_interleave_delta', `${HELD_BACK_MICROSEC}`, ...args.slice(-1)];
}
