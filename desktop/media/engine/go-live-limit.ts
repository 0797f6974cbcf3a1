/** Ends a Go Live that has had nothing to show for too long: a phone that connects hours later would be on air unasked. */

/** Time for the first picture: the phone may still be in the streamer's pocket. */
const FIRST_PICTURE_MS = 10 * 60_000;

export interface GoLiveLimitWorld {
  /** How many seconds a broadcast that has lost every source waits for a source to come back. */
  readonly graceSec: () => number;
  /** The streamer has pressed Go Live, and nothing is on air. */
  readonly isWaiting: () => boolean;
  /** A picture may still come, so the Go Live goes on waiting. */
  readonly isPictureDue: () => boolean;
  readonly onOver: () => void;
}

export class GoLiveLimit {
  #timer: NodeJS.Timeout | undefined;

  constructor(private readonly world: GoLiveLimitWorld) {}

  expectFirstPicture(): void {
    this.#wait(FIRST_PICTURE_MS);
  }

  /** The broadcast has gone off air, and its sources may come back. */
  expectReturn(): void {
    this.#wait(this.world.graceSec() * 1000);
  }

  #wait(ms: number): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => {
      if (!this.world.isWaiting()) return;
      if (this.world.isPictureDue()) this.expectFirstPicture();
      else this.world.onOver();
    }, ms).unref();
  }
}
