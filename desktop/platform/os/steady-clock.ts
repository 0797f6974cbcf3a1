/** A clock that ignores corrections of the PC's clock, and timers that don't keep the process running. */

/**
 * Milliseconds since the epoch, as if nobody had set the PC's clock since the process began. A jump of the clock would
 * look like a lost source.
 */
export function steadyNow(): number {
  return Math.round(performance.timeOrigin + performance.now());
}

/** Calls `run` every `ms` milliseconds, until the returned function is called. */
export function repeat(ms: number, run: () => void): () => void {
  const timer = setInterval(run, ms).unref();
  return () => clearInterval(timer);
}
