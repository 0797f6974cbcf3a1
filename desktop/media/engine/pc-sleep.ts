/**
 * Notices that the PC has slept, and whether for so long that its broadcasts are over. A timer that fires far too late
 * tells it, not the time of day, which somebody may have changed.
 */
import { JUST_AWAKE_MS, watchEventLoop } from '#platform/os/event-loop.ts';
import { SHORTEST_SLEEP_MS } from '#shared/irl/delay/delay-pipe.ts';

export interface PcSleepWorld {
  /** The longest sleep of the PC after which a broadcast goes on. */
  readonly graceSec: () => number;
  readonly onWake: () => void;
}

export class PcSleep {
  readonly #startedAt = performance.now();
  #wokeFromLongAt = -Infinity;

  constructor(private readonly world: PcSleepWorld) {}

  watch(until: AbortSignal): void {
    watchEventLoop(SHORTEST_SLEEP_MS, (sleptMs) => this.#wakeUp(sleptMs), until);
  }

  /** The main process reports its standstills, because this process can't notice a sleep from before its start. */
  hear(stallMs: number): void {
    if (stallMs >= SHORTEST_SLEEP_MS && performance.now() - this.#startedAt < stallMs) this.#wakeUp(stallMs);
  }

  /** Whether every broadcast is over, though a Go Live or a stream from before the sleep may still arrive. */
  get wasTooLong(): boolean {
    return performance.now() - this.#wokeFromLongAt < JUST_AWAKE_MS;
  }

  #wakeUp(sleptMs: number): void {
    console.log(`[streaming] the PC was asleep for ${Math.round(sleptMs / 1000)} s`);
    if (sleptMs > this.world.graceSec() * 1000) this.#wokeFromLongAt = performance.now();
    this.world.onWake();
  }
}
