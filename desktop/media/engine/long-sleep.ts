/**
 * Notices a sleep of the PC that no broadcast outlives. A timer that fires too late shows the sleep; a jump of the wall
 * clock doesn't, since the clock may only have been corrected.
 */
import { JUST_AWAKE_MS, SHORTEST_SLEEP_MS, watchEventLoop } from '#platform/os/event-loop.ts';
import { DEFAULT_RECONNECT_GRACE_SEC } from '#shared/irl/cards/connection-card.ts';

export class LongSleep {
  /** The longest sleep that a broadcast outlives. */
  graceSec = DEFAULT_RECONNECT_GRACE_SEC;
  readonly #startedAt = performance.now();
  #wokeAt = -Infinity;

  constructor(private readonly onWake: () => void) {}

  watch(until: AbortSignal): void {
    watchEventLoop(SHORTEST_SLEEP_MS, (sleptMs) => this.#judge(sleptMs), until);
  }

  /** The main process reports that it stood still. Only it can notice a sleep that began before this process. */
  hear(stallMs: number, agoMs: number): void {
    if (performance.now() - this.#startedAt < stallMs) this.#judge(stallMs, agoMs);
  }

  /** True for a moment after the sleep, while orders and publishes from before the sleep still arrive. */
  get isJustOver(): boolean {
    return performance.now() - this.#wokeAt < JUST_AWAKE_MS;
  }

  #judge(sleptMs: number, agoMs = 0): void {
    if (sleptMs <= this.graceSec * 1000) return;
    console.log(`[streaming] the PC was asleep for ${Math.round(sleptMs / 1000)} s — every broadcast is over`);
    this.#wokeAt = performance.now() - agoMs;
    this.onWake();
  }
}
