/** Decides how long the Connection Lost card holds a broadcast without a picture, until the broadcast is over. */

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

  /**
   * The card is on air, and the sources have `graceSec` seconds to come back. A second call doesn't prolong the wait.
   */
  begin(why: string): void {
    if (this.#timer) return;
    const seconds = this.world.graceSec();
    this.world.log(`${why} — holding Connection Lost card (grace ${seconds}s)`);
    this.#wait(seconds * 1000, () => this.giveUp());
  }

  /** Delays the grace, for example until delayed viewers have seen what the lost sources sent. */
  postpone(ms: number, then: () => void): void {
    if (!this.#timer) this.#wait(ms, then);
  }

  /** The broadcast is over, unless a source has a picture: the picture gets a moment to go on air. */
  giveUp(): void {
    if (this.world.isPictureThere()) this.#wait(PICTURE_DUE_MS, this.world.onOver);
    else this.world.onOver();
  }

  /** A source is back and has a moment to show its picture. Without a picture, the grace begins again. */
  sourceIsBack(): void {
    if (!this.#timer) return;
    this.#wait(PICTURE_DUE_MS, () => this.begin('no picture from the source that is back'));
    this.#isPictureDue = true;
  }

  /** The source that was back is gone again without a picture, so that the next grace can begin at once. */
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
