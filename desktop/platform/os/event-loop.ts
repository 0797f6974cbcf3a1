/** Notices when this process stood still, and tells for how long. */
const TICK_MS = 500;

/** A stall shorter than `limitMs` goes untold. */
export function watchEventLoop(
  limitMs: number,
  onStall: (stallMs: number) => void,
  now = () => performance.now(),
): void {
  let lastTick = now();
  setInterval(() => {
    const stallMs = now() - lastTick - TICK_MS;
    lastTick = now();
    if (stallMs >= limitMs) onStall(stallMs);
  }, TICK_MS).unref();
}
