/**
 * The switches that the streamer changes from other devices, and the time by which the app must have read them at the
 * service.
 */
import { recordOf } from '#shared/outside-data.ts';
import type { StudioStage } from './studio-stage.ts';

/** Time by which the app must have read how a switch stands, even after a write of its own that got lost. */
const READ_MS = 16_000;

export type Switch = 'endForEveryone' | 'relayOff' | 'studioOn';

export class TurnedElsewhere {
  /** When each switch was last on. */
  readonly #onAt = { endForEveryone: 0, relayOff: 0, studioOn: 0 };
  #answeringSince = 0;
  /** When the streamer last ended the broadcast elsewhere, on the clock of `performance.now`. */
  #endedSince = -Infinity;
  /**
   * Until this time the app may take the latest end for an outdated status of the service, and follow it only later.
   */
  #doubtedUntil = 0;
  /** An end that the app will hear of, and can recognise as newer than the last press. */
  #due: { readonly end: Switch; readonly by: number; isTold: boolean } | undefined;

  constructor(private readonly stage: StudioStage) {}

  get #now(): number {
    return this.stage.clock.awakeNow;
  }

  /** Time until the app has read everything at the service. */
  get readMs(): number {
    return READ_MS + this.stage.service.lagMs;
  }

  /** Since when the app could read at the service at any time. */
  get readableSince(): number {
    return this.stage.service.mood === 'answering' ? this.#answeringSince : this.#now;
  }

  /** The service answers again, or another run of the app asks it. */
  answersAnew(): void {
    this.#answeringSince = this.#now;
  }

  /** The app has yet to hear how the switches of another account stand. */
  changeHands(): void {
    this.answersAnew();
    this.isOvertaken();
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

  /** For how long the app could read that this switch is off. */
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

  /** To be called when the streamer has pressed something newer than the end. */
  isOvertaken(): void {
    this.#due = undefined;
  }

  get isEndTold(): boolean {
    return this.stage.service.account.toldSince >= this.#endedSince && this.#now >= this.#doubtedUntil;
  }

  /** "told": the app hears of the end now. "over": the app must have followed the end by now. */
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
