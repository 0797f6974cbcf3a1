/** Remembers which source viewers saw last, and checks that the next Go Live shows the right source. */
import type { Origin } from './sources.ts';
import type { StudioStage } from './studio-stage.ts';

export class WhosePicture {
  #shown: Origin | undefined;
  /**
   * The source that viewers must see after the latest Go Live. Undefined if nobody can tell, for example because
   * another source has come or gone since then.
   */
  #due: Origin | undefined;
  /** Whether a Stop has taken the streamer's own OBS off air, although this OBS still sends its picture to the app. */
  #isObsStopped = false;
  /**
   * Whether the streamer may have asked for the hidden OBS since the last Stop, for example with a Go Live. If so, the
   * next Go Live may show the hidden OBS and not the streamer's own OBS.
   */
  #mayWantStudio = false;

  constructor(private readonly stage: StudioStage) {}

  is(origin: Origin): boolean {
    return this.#shown === origin;
  }

  /** Whether the next Go Live certainly puts the streamer's own OBS on air again. */
  get isObsNext(): boolean {
    const { obs, ownObs, service } = this.stage;
    const isStudioNext = this.#mayWantStudio && ownObs.running > 0;
    const isWaiting = this.#isObsStopped && this.is('OBS') && obs.isStreaming;
    return isWaiting && !isStudioNext && service.mood === 'answering';
  }

  /**
   * Notes a Stop. If the hidden OBS is running, the next Go Live can show the hidden OBS, even if viewers saw the
   * streamer's own OBS before.
   */
  stopped(): void {
    const { seen, clock, ownObs } = this.stage;
    const isSeen = seen().some(({ at }) => at === clock.awakeNow);
    if (isSeen) this.#isObsStopped = this.is('OBS') && ownObs.running === 0;
    // A Stop before viewers have seen anything leaves the hidden OBS running, and the next Go Live shows it.
    this.#mayWantStudio &&= !isSeen;
  }

  studioMayBeWanted(): void {
    this.#mayWantStudio = true;
  }

  /**
   * Forgets that a Stop has taken the streamer's own OBS off air. The test then no longer expects the next Go Live to
   * put this OBS on air again.
   */
  obsBeginsAnew(): void {
    this.#isObsStopped = false;
  }

  /** Notes a Go Live. `isSure` tells whether viewers will certainly see a picture after it. */
  goLive(isSure: boolean): void {
    // Whether Go Live certainly shows the source that viewers saw last: the hidden OBS, or the streamer's OBS if the
    // phone isn't live.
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
