/** Remembers which source viewers saw last, and checks that the next Go Live shows the right source. */
import type { Origin } from './sources.ts';
import type { StudioStage } from './studio-stage.ts';

export class WhosePicture {
  #shown: Origin | undefined;
  /**
   * What viewers must see after the latest Go Live. Undefined if nobody can tell, for example because another source
   * has come or gone since then.
   */
  #due: Origin | undefined;
  /** Whether a Stop has taken the streamer's OBS off air, although this OBS still sends its picture to the app. */
  #isObsStopped = false;
  /**
   * Whether the streamer may have asked for the studio since the last Stop, for example with a Go Live. If so, the next
   * Go Live may show the studio and not the streamer's OBS.
   */
  #mayWantStudio = false;

  constructor(private readonly stage: StudioStage) {}

  is(origin: Origin): boolean {
    return this.#shown === origin;
  }

  /** Whether the next Go Live certainly puts the streamer's OBS on air again. */
  get isObsNext(): boolean {
    const { obs, hiddenObs, service } = this.stage;
    const isStudioNext = this.#mayWantStudio && hiddenObs.running > 0;
    const isWaiting = this.#isObsStopped && this.is('OBS') && obs.isStreaming;
    return isWaiting && !isStudioNext && service.mood === 'answering';
  }

  /** If the studio is running, the next Go Live can show it, even if viewers saw the streamer's OBS before. */
  stopped(): void {
    const { seen, clock, hiddenObs } = this.stage;
    const isSeen = seen().some(({ at }) => at === clock.awakeNow);
    if (isSeen) this.#isObsStopped = this.is('OBS') && hiddenObs.running === 0;
    // A Stop before viewers have seen anything leaves the studio running, and the next Go Live shows it.
    this.#mayWantStudio &&= !isSeen;
  }

  studioMayBeWanted(): void {
    this.#mayWantStudio = true;
  }

  /** The next Go Live then needn't put the streamer's OBS on air again. */
  obsBeginsAnew(): void {
    this.#isObsStopped = false;
  }

  /** `isSure` tells whether viewers will certainly see a picture after this Go Live. */
  goLive(isSure: boolean): void {
    // This Go Live certainly shows what viewers saw last: the studio, or the streamer's OBS while no phone is live.
    const isSame = this.is('the studio') || (this.isObsNext && !this.stage.phone.feed);
    if (!isSure) this.#shown = undefined;
    else if (isSame) this.#due = this.#shown;
    this.#isObsStopped = false;
  }

  mayChange(): void {
    this.#due = undefined;
  }

  /** `isSettled` tells whether the latest Go Live has had time to take effect. */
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
