/** Decides how long viewers see the Connection Lost card before a broadcast without a picture ends. */

/** How long a source that has come back may take to show its picture. */
const PICTURE_DUE_MS = 15_000;

export interface ReconnectGraceWorld {
  readonly graceSec: () => number;
  /** Tells whether any source sends pictures, even if the source isn't on air yet. */
  readonly isPictureThere: () => boolean;
  readonly onOver: () => void;
  readonly log: (text: string) => void;
}

export class ReconnectGrace {
  #timer: NodeJS.Timeout | undefined;
  #isPictureDue = false;
  /** Whether viewers see the Connection Lost card while the app waits for lost sources to come back. */
  #isCardHeld = false;

  constructor(private readonly world: ReconnectGraceWorld) {}

  /**
   * Gives the lost sources `graceSec` seconds to come back, while viewers see the Connection Lost card. A second call
   * doesn't prolong the wait.
   */
  begin(why: string): void {
    if (this.#timer) return;
    const seconds = this.world.graceSec();
    this.world.log(`${why} — holding Connection Lost card (grace ${seconds}s)`);
    this.#wait(seconds * 1000, () => this.giveUp());
    this.#isCardHeld = true;
  }

  /**
   * Called when the streamer presses Go Live. If the app is waiting for lost sources, the wait starts again from the
   * beginning.
   */
  beginAnew(): void {
    if (!this.#isCardHeld) return;
    this.end();
    this.begin('Go Live');
  }

  /** Calls `then` after `ms` milliseconds. Does nothing if another wait is already running. */
  postpone(ms: number, then: () => void): void {
    if (!this.#timer) this.#wait(ms, then);
  }

  /** Ends the broadcast, unless a source that already sends pictures goes on air within a moment. */
  giveUp(): void {
    if (this.world.isPictureThere()) this.#wait(PICTURE_DUE_MS, this.world.onOver);
    else this.world.onOver();
  }

  /**
   * Called when a source has come back. If it shows no picture within a moment, the wait for lost sources begins again.
   */
  sourceIsBack(): void {
    if (!this.#timer) return;
    this.#wait(PICTURE_DUE_MS, () => this.begin('no picture from the source that is back'));
    this.#isPictureDue = true;
  }

  /**
   * Called when a source has gone. If the source had just come back but has sent no picture, the app stops waiting for
   * that picture.
   */
  sourceIsGone(): void {
    if (this.#isPictureDue) this.end();
  }

  end(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#isPictureDue = false;
    this.#isCardHeld = false;
  }

  #wait(ms: number, then: () => void): void {
    this.end();
    this.#timer = setTimeout(() => {
      this.end();
      then();
    }, ms).unref();
  }
}
