/** Measures how long this process stood still, so that the switcher takes no frozen interval for a lost source. */
import { errorText } from '#shared/error-text.ts';

const TICK_MS = 500;
const STALL_MS = 1500;

export function startEventLoopLagMonitor(forgiveStall: (stallMs: number) => void, now = () => performance.now()): void {
  let lastTick = now();
  setInterval(() => {
    const lateness = now() - lastTick - TICK_MS;
    lastTick = now();
    if (lateness < STALL_MS) return;
    console.warn(`[main-perf] event-loop stalled ~${Math.round(lateness)}ms`);
    try {
      forgiveStall(lateness);
    } catch (error) {
      console.error(`[main-perf] forgiveStall threw (ignored): ${errorText(error)}`);
    }
  }, TICK_MS).unref();
  console.log('[main-perf] event-loop-lag monitor armed');
}
