/**
 * Notices that the PC has slept for so long that its broadcasts are over. A timer that fires far too late tells it, not
 * the time of day, which somebody may have changed.
 */
import { JUST_AWAKE_MS, SHORTEST_SLEEP_MS, watchEventLoop } from '#platform/os/event-loop.ts';

export interface LongSleepWorld {
  /** The longest sleep of the PC after which a broadcast goes on. */
  readonly graceSec: () => number;
  readonly onWake: () => void;
}

export class LongSleep {
  readonly #startedAt = performance.now();
  #wokeAt = -Infinity;

  constructor(private readonly world: LongSleepWorld) {}

  watch(until: AbortSignal): void {
    watchEventLoop(SHORTEST_SLEEP_MS, (sleptMs) => this.#judge(sleptMs), until);
  }

  /** The main process reports its standstills, because this process can't notice a sleep from before its start. */
  hear(stallMs: number): void {
    if (performance.now() - this.#startedAt < stallMs) this.#judge(stallMs);
  }

  /** A Go Live or a stream from before the sleep may still arrive. */
  get isJustOver(): boolean {
    return performance.now() - this.#wokeAt < JUST_AWAKE_MS;
  }

  #judge(sleptMs: number): void {
    if (sleptMs <= this.world.graceSec() * 1000) return;
    console.log(`[streaming] the PC was asleep for ${Math.round(sleptMs / 1000)} s — every broadcast is over`);
    this.#wokeAt = performance.now();
    this.world.onWake();
  }
}
