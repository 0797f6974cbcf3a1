/** What is turned on other devices, and when the app has to know of it: it reads at the service how each switch stands. */
import { recordOf } from '#shared/outside-data.ts';
import type { StudioStage } from './studio-stage.ts';

/** Until the app has to have read how a switch stands, also after a write of its own that got lost. */
const READ_MS = 16_000;

export type Switch = 'endForEveryone' | 'relayOff' | 'studioOn';

export class TurnedElsewhere {
  /** When each was last on. */
  readonly #onAt = { endForEveryone: 0, relayOff: 0, studioOn: 0 };
  #answeringSince = 0;
  /** On the clock of `performance.now`. */
  #endedSince = -Infinity;
  /** Until then the app may take that end for how the switch stood before it was last turned, and heed it only later. */
  #doubtedUntil = 0;
  /** The app will hear of this end, and can know that it came after the last press. */
  #due: { readonly end: Switch; readonly by: number; isTold: boolean } | undefined;

  constructor(private readonly stage: StudioStage) {}

  get #now(): number {
    return this.stage.clock.awakeNow;
  }

  /** The service has told everything by then. */
  get readMs(): number {
    return READ_MS + this.stage.service.lagMs;
  }

  /** The app could read at any time since then. */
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

  /** For so long the app could read that it is off. */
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

  /** The streamer has said something else since. */
  isOvertaken(): void {
    this.#due = undefined;
  }

  get isEndTold(): boolean {
    return this.stage.service.account.toldSince >= this.#endedSince && this.#now >= this.#doubtedUntil;
  }

  /** "told": the app hears of the end now. "over": it has to have followed it. */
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
