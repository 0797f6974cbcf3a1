/**
 * Lets the streamer turn platforms off and on in the web app. A platform that is off must soon get nothing more of a
 * broadcast that this PC sends to the platforms itself.
 */
import { steadyNow } from '#platform/os/steady-clock.ts';
import type { PaperService } from './paper-service.ts';

/** How long the app may take to follow a change. */
const FOLLOWED_MS = 30_000;
/** A longer time between two looks means that the PC has slept. */
const STEP_MS = 5000;

export class Platforms {
  /** For each platform that was turned off or on, how long the app could read that during a broadcast. */
  readonly #readableMs = new Map<string, number>();
  #lookedAt = 0;

  constructor(private readonly service: Pick<PaperService, 'accounts' | 'state'>) {}

  isOn(host: string): boolean {
    return this.service.state.destinations.some(({ id, isEnabled }) => id === host && isEnabled);
  }

  turn(host: string, isEnabled: boolean): boolean {
    if (this.isOn(host) === isEnabled) return false;
    for (const { state } of Object.values(this.service.accounts)) {
      state.destinations = state.destinations.map((each) => (each.id === host ? { ...each, isEnabled } : each));
    }
    this.#readableMs.set(host, 0);
    return true;
  }

  /** Whether the app must have noticed by now that the platform was turned off or on. */
  isFollowed(host: string): boolean {
    return (this.#readableMs.get(host) ?? FOLLOWED_MS) >= FOLLOWED_MS;
  }

  /** `isReadable` tells whether the app can read from the service which platforms are on. */
  check(shown: readonly string[], isReadable: boolean): string | undefined {
    const ms = steadyNow() - this.#lookedAt;
    this.#lookedAt = steadyNow();
    const isReading = isReadable && shown.length > 0 && ms < STEP_MS;
    for (const [host, before] of this.#readableMs) {
      if (!this.isFollowed(host)) this.#readableMs.set(host, isReading ? before + ms : 0);
    }
    const wrong = shown.find((host) => !this.isOn(host) && this.isFollowed(host));
    return wrong && `${wrong} gets the broadcast, though it is turned off`;
  }
}
