/** Measures how long the Connection Lost card holds a broadcast that has no picture, and says when to give it up. */

/** A source that is back takes this long at most to show its picture. */
const PICTURE_DUE_MS = 15_000;

export interface ReconnectGraceWorld {
  readonly graceSec: () => number;
  /** A source sends pictures and may be on air in a moment. */
  readonly isPictureThere: () => boolean;
  readonly onOver: () => void;
  readonly log: (text: string) => void;
}

export class ReconnectGrace {
  #timer: NodeJS.Timeout | undefined;
  #isPictureDue = false;

  constructor(private readonly world: ReconnectGraceWorld) {}

  /** The card is on air. A grace that runs already goes on. */
  begin(why: string): void {
    if (this.#timer) return;
    const seconds = this.world.graceSec();
    this.world.log(`${why} — holding Connection Lost card (grace ${seconds}s)`);
    this.#wait(seconds * 1000, () => this.giveUp());
  }

  /** Something else has to be over first. */
  postpone(ms: number, then: () => void): void {
    if (!this.#timer) this.#wait(ms, then);
  }

  /** Ends the wait, but not in the moment in which a picture comes. */
  giveUp(): void {
    if (this.world.isPictureThere()) this.#wait(PICTURE_DUE_MS, this.world.onOver);
    else this.world.onOver();
  }

  /** A source is back, but only its picture ends the wait for good: the card must not stay for one that never comes. */
  sourceIsBack(): void {
    if (!this.#timer) return;
    this.#wait(PICTURE_DUE_MS, () => this.begin('no picture from the source that is back'));
    this.#isPictureDue = true;
  }

  /** No picture is to come any more, and the next grace begins at once. */
  sourceIsGone(): void {
    if (this.#isPictureDue) this.end();
  }

  end(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#isPictureDue = false;
  }

  #wait(ms: number, then: () => void): void {
    this.end();
    this.#timer = setTimeout(() => {
      this.end();
      then();
    }, ms).unref();
  }
}
