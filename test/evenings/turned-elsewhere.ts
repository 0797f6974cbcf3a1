/** What the streamer changes on other devices, and by when the app must have read it from the service. */
import { recordOf } from '#shared/outside-data.ts';
import type { StudioStage } from './studio-stage.ts';

/** The longest time that the app may need to read a changed setting from the service. */
const READ_MS = 16_000;

export type Switch = 'endForEveryone' | 'relayOff' | 'studioOn';

export class TurnedElsewhere {
  /** When each setting was last on, or 0 if it was never on. */
  readonly #onAt = { endForEveryone: 0, relayOff: 0, studioOn: 0 };
  #answeringSince = 0;
  /** When another device last ended the broadcast, on the clock of `performance.now`. */
  #endedSince = -Infinity;
  /**
   * Until this time, the app may ignore the latest order to end the broadcast, because the order looks like an outdated
   * answer of the service.
   */
  #doubtedUntil = 0;
  /** The latest order to end the broadcast, if the app must still follow it. `by`: when the broadcast must be over. */
  #due: { readonly end: Switch; readonly by: number; isTold: boolean } | undefined;

  constructor(private readonly stage: StudioStage) {}

  get #now(): number {
    return this.stage.clock.awakeNow;
  }

  /** The service may report a change late. */
  get readMs(): number {
    return READ_MS + this.stage.service.lagMs;
  }

  /** Since when the app has been able to read the service's answers. */
  get readableSince(): number {
    return this.stage.service.mood === 'answering' ? this.#answeringSince : this.#now;
  }

  /** The service answers again, or the app has been started again. */
  answersAnew(): void {
    this.#answeringSince = this.#now;
  }

  /** The app hasn't read the settings of this PC's new owner yet. */
  changeHands(): void {
    this.answersAnew();
    this.expectNoEnd();
    this.#endedSince = -Infinity;
    this.#doubtedUntil = 0;
  }

  isOn(which: Switch): boolean {
    const { forceEnd, enabled, shared } = this.stage.service.state.relayStatus;
    const isOn = {
      endForEveryone: Boolean(forceEnd),
      relayOff: enabled !== true,
      studioOn: Boolean(recordOf(shared).studioDesired),
    };
    return isOn[which];
  }

  /** For how long the service has been telling the app that this setting is off. */
  offMs(which: Switch): number {
    return this.#now - Math.max(this.#onAt[which], this.readableSince);
  }

  end(end: Switch, change: object): void {
    const { state } = this.stage.service;
    const isNews = this.offMs(end) > this.readMs;
    if (!this.isOn(end)) this.#doubtedUntil = isNews ? 0 : this.#now + this.readMs;
    state.relayStatus = { ...state.relayStatus, ...change };
    this.#endedSince = performance.now();
    this.#due = isNews ? { end, by: this.#now + this.readMs, isTold: false } : undefined;
  }

  /** The app need no longer follow an earlier order to end the broadcast, for example because of a later Go Live. */
  expectNoEnd(): void {
    this.#due = undefined;
  }

  get isEndTold(): boolean {
    return this.stage.service.account.toldSince >= this.#endedSince && this.#now >= this.#doubtedUntil;
  }

  /** `told`: the app learns that another device has ended the broadcast. `over`: the broadcast must be over now. */
  look(): 'told' | 'over' | undefined {
    for (const which of ['endForEveryone', 'relayOff', 'studioOn'] as const) {
      if (this.isOn(which)) this.#onAt[which] = this.#now;
    }
    const due = this.#due;
    const isStanding = due && this.stage.service.mood === 'answering' && this.isOn(due.end);
    if (!isStanding) {
      this.#due = undefined;
      return undefined;
    }
    if (this.#now > due.by) return 'over';
    if (due.isTold || !this.isEndTold) return undefined;
    due.isTold = true;
    return 'told';
  }
}
