/** Time that ignores corrections of the PC's clock. */

/**
 * Milliseconds since 1970, as if nobody had set the PC's clock since this process began. A jump of the PC's clock could
 * look as if a source had stopped sending.
 */
export function steadyNow(): number {
  return Math.round(performance.timeOrigin + performance.now());
}

/** For `RepeatingTimer`: all other code uses `every`. The timer doesn't keep the process running. */
export function repeat(ms: number, run: () => void): () => void {
  const timer = setInterval(run, ms).unref();
  return () => clearInterval(timer);
}
