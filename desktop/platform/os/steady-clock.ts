/** Provides a clock that ignores corrections of the PC's clock, and a timer that doesn't keep the process running. */

/**
 * Returns the milliseconds since 1970, as if nobody had set the PC's clock since this process began. With the PC's own
 * clock, a jump could make the app think that a source had stopped sending.
 */
export function steadyNow(): number {
  return Math.round(performance.timeOrigin + performance.now());
}

/** Calls `run` every `ms` milliseconds. Returns a function that stops the calls. */
export function repeat(ms: number, run: () => void): () => void {
  const timer = setInterval(run, ms).unref();
  return () => clearInterval(timer);
}
