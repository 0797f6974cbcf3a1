/** Notices when this process stood still, and tells for how long. */
import { every } from './every.ts';

const TICK_MS = 500;
/**
 * A process that stood still for this long has slept with the whole PC. After a shorter standstill it was only busy.
 */
export const SHORTEST_SLEEP_MS = 30_000;

/** A button press that arrives this soon after the PC woke was made before the PC slept. */
export const JUST_AWAKE_MS = 3000;

/** Calls `onStall` when this process has stood still for `limitMs` or longer. */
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
