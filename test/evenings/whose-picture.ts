/** The source that viewers have seen last. The next Go Live has to show it again, if it has sent ever since. */
import type { Origin } from './sources.ts';
import type { StudioStage } from './studio-stage.ts';

export class WhosePicture {
  #shown: Origin | undefined;
  /** The source that the latest Go Live has to show, as long as no other source comes or goes. */
  #due: Origin | undefined;
  /** Whether OBS was stopped, but sends on and waits for a Go Live. */
  #isObsStopped = false;
  /** Whether the streamer may have asked for the studio since the last Stop. */
  #isStudioAsked = false;

  constructor(private readonly stage: StudioStage) {}

  is(origin: Origin): boolean {
    return this.#shown === origin;
  }

  /** Whether the next Go Live is sure to put the streamer's own OBS on air again. */
  get isObsNext(): boolean {
    const { obs, ownObs, service } = this.stage;
    const isStudioNext = this.#isStudioAsked && ownObs.running > 0;
    const isWaiting = this.#isObsStopped && this.is('OBS') && obs.isStreaming;
    return isWaiting && !isStudioNext && service.mood === 'answering';
  }

  /** Notes a Stop. An OBS that has only stood in for a starting studio had no broadcast of its own. */
  stopped(): void {
    this.#isObsStopped = this.is('OBS') && this.stage.ownObs.running === 0;
    this.#isStudioAsked = false;
  }

  /** Notes a Go Live on any device that may be for the studio. */
  studioMayBeAsked(): void {
    this.#isStudioAsked = true;
  }

  /** Notes that OBS will go on air by itself, since OBS or the app has started anew. */
  obsBeginsAnew(): void {
    this.#isObsStopped = false;
  }

  /** `isSure`: this Go Live is sure to put a picture on air. */
  goLive(isSure: boolean): void {
    // The last source is sure to come back only if it was the studio, or OBS while no phone is there to take its place.
    // After a broadcast of the phone, a Go Live on the PC is for the studio.
    const isSame = this.is('the studio') || (this.isObsNext && !this.stage.phone.feed);
    if (!isSure) this.#shown = undefined;
    else if (isSame) this.#due = this.#shown;
    this.#isObsStopped = false;
  }

  mayChange(): void {
    this.#due = undefined;
  }

  /**
   * `isSettled`: the latest Go Live has had time to take effect. Returns the fault if viewers see another source than
   * they should.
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
