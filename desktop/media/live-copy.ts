/** Makes ffmpeg pass on a live stream at once: by default, it waits for what a file would soon have. */

/**
 * ffmpeg holds back the picture while the sound has stopped, and the sound while the picture has. By default it does so
 * for ten seconds, in which viewers would see a frozen picture. After a longer wait than this, the switcher could take
 * the source for lost. After a shorter wait, ffmpeg could fail before the first sound or picture has arrived.
 */
const HELD_BACK_MICROSEC = 2_000_000;

/** By default, ffmpeg measures the frame rate for more than a second before it sends anything. */
const MEASURED_FRAMES = 10;

/** The last of `args` must be ffmpeg's output. */
export function forLiveCopy(args: readonly string[]): string[] {
  const output = ['-max_interleave_delta', `${HELD_BACK_MICROSEC}`, ...args.slice(-1)];
  return ['-fpsprobesize', `${MEASURED_FRAMES}`, ...args.slice(0, -1), ...output];
}
