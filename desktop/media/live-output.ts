/**
 * Keeps a copied stream going when its sound or its picture stops. By itself ffmpeg then holds back ten seconds of the
 * other, which viewers see as a frozen picture, and the switcher as a lost source.
 */

/**
 * Less than the switcher's patience, and more than sound and picture of one source ever lie apart: what comes too late at
 * the beginning ends ffmpeg.
 */
const HELD_BACK_MICROSEC = 2_000_000;

/** The same arguments, of which the last is the output. */
export function forLiveOutput(args: readonly string[]): string[] {
  return [...args.slice(0, -1), '-max_interleave_delta', `${HELD_BACK_MICROSEC}`, ...args.slice(-1)];
}
