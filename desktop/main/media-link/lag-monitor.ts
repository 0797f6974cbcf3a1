/**
 * Tells the media process for how long the main process stood still, for example because the PC slept. The studio
 * probably stood still too, so the switcher must not count it as lost.
 */
import { watchEventLoop } from '#platform/os/event-loop.ts';
import { errorText } from '#shared/error-text.ts';

const STALL_MS = 1500;

export function startEventLoopLagMonitor(
  forgiveStall: (stallMs: number) => void,
  quitting: AbortSignal,
  now?: () => number,
): void {
  const onStall = (stallMs: number) => {
    console.warn(`[main-perf] event-loop stalled ~${Math.round(stallMs)}ms`);
    try {
      forgiveStall(stallMs);
    } catch (error) {
      console.error(`[main-perf] forgiveStall threw (ignored): ${errorText(error)}`);
    }
  };
  watchEventLoop(STALL_MS, onStall, quitting, now);
  console.log('[main-perf] event-loop-lag monitor armed');
}
