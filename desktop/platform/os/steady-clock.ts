/** The time as it passes, whatever happens to the PC's clock, and timers that don't keep the process running. */

/** The wall clock as it was at the start of the process: a correction of the PC's clock must not look like a drop. */
export function steadyNow(): number {
  return Math.round(performance.timeOrigin + performance.now());
}

/** Returns the function that ends it. */
export function repeat(ms: number, run: () => void): () => void {
  const timer = setInterval(run, ms).unref();
  return () => clearInterval(timer);
}
