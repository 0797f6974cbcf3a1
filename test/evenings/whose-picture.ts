/** Remembers which source viewers saw last. The next Go Live must show this source again if it has kept sending. */
import type { Origin } from './sources.ts';
import type { StudioStage } from './studio-stage.ts';

export class WhosePicture {
  #shown: Origin | undefined;
  /**
   * The source that viewers must see after the latest Go Live. Undefined if another source has come or gone since then.
   */
  #due: Origin | undefined;
  /** Whether the broadcast of the streamer's OBS was stopped, but this OBS keeps sending and waits for a Go Live. */
  #isObsStopped = false;
  /** Whether the streamer has pressed Go Live since the last Stop, possibly to put the hidden OBS on air. */
  #isStudioAsked = false;

  constructor(private readonly stage: StudioStage) {}

  is(origin: Origin): boolean {
    return this.#shown === origin;
  }

  /** Whether the next Go Live certainly puts the streamer's own OBS on air again. */
  get isObsNext(): boolean {
    const { obs, ownObs, service } = this.stage;
    const isStudioNext = this.#isStudioAsked && ownObs.running > 0;
    const isWaiting = this.#isObsStopped && this.is('OBS') && obs.isStreaming;
    return isWaiting && !isStudioNext && service.mood === 'answering';
  }

  /**
   * Notes a Stop. If the hidden OBS is running, the Stop counts for the hidden OBS, even if viewers saw the streamer's
   * own OBS.
   */
  stopped(): void {
    this.#isObsStopped = this.is('OBS') && this.stage.ownObs.running === 0;
    this.#isStudioAsked = false;
  }

  /** Notes a Go Live that may be for the hidden OBS, from any device. */
  studioMayBeAsked(): void {
    this.#isStudioAsked = true;
  }

  /**
   * Notes that the streamer's OBS or the app has been started again. The streamer's OBS then goes on air without a Go
   * Live.
   */
  obsBeginsAnew(): void {
    this.#isObsStopped = false;
  }

  /** Notes a Go Live. `isSure` tells whether viewers will certainly see a picture after it. */
  goLive(isSure: boolean): void {
    // Whether Go Live certainly shows the source of the last broadcast again. After a broadcast of the phone, Go Live
    // shows the hidden OBS instead.
    const isSame = this.is('the studio') || (this.isObsNext && !this.stage.phone.feed);
    if (!isSure) this.#shown = undefined;
    else if (isSame) this.#due = this.#shown;
    this.#isObsStopped = false;
  }

  mayChange(): void {
    this.#due = undefined;
  }

  /**
   * Returns a description of the fault if viewers see the wrong source. `isSettled` tells whether the latest Go Live
   * has had time to take effect.
   */
  look(isSettled: boolean): string | undefined {
    const { obs, studio, phone, clock, seen } = this.stage;
    const now = seen().find(({ at }) => at === clock.awakeNow)?.origin;
    const sources = { OBS: obs, 'the studio': studio, 'the phone': phone, 'the card': phone };
    this.#shown = now ?? this.#shown;
    if (this.#shown && !sources[this.#shown].feed) this.#shown = undefined;
    this.#isObsStopped &&= obs.isStreaming;
    const isOther = isSettled && now !== undefined && this.#due !== undefined && now !== this.#due;
    return isOther ? `Go Live shows ${now}, not ${this.#due}` : undefined;
  }
}
