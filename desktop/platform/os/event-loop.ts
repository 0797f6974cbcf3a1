/** Notices when this process stood still, and tells for how long. */
import { every } from './every.ts';

const TICK_MS = 500;
/** A process that stands still for less was only busy; for longer, the whole PC has slept. */
export const SHORTEST_SLEEP_MS = 30_000;

/** Nobody who has just woken the PC presses anything so soon: it was pressed before. */
export const JUST_AWAKE_MS = 3000;

/** A stall shorter than `limitMs` isn't reported. */
export function watchEventLoop(
  limitMs: number,
  onStall: (stallMs: number) => void,
  until?: AbortSignal,
  now = () => performance.now(),
): void {
  let lastTick = now();
  const look = () => {
    const stallMs = now() - lastTick - TICK_MS;
    lastTick = now();
    if (stallMs >= limitMs) onStall(stallMs);
  };
  every(TICK_MS, 'event-loop', look, until);
}
