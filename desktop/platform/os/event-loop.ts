/** Notices when this process has stood still, because it was busy or because the PC slept. */
import { every } from './every.ts';

const TICK_MS = 500;
/** A button press that arrives so soon after the PC woke counts as a press from before the sleep. */
export const JUST_AWAKE_MS = 3000;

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
