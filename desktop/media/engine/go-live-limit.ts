/** Without a limit, a phone that connects hours after a Go Live would go on air although nobody expects it any more. */

/** The phone may still be in the streamer's pocket. */
const FIRST_PICTURE_MS = 10 * 60_000;

export interface GoLiveLimitWorld {
  /** How long a broadcast that has lost every source waits for one to come back. */
  readonly graceSec: () => number;
  /** Whether a Go Live still counts although nothing is on air. */
  readonly isWaiting: () => boolean;
  /** Whether a picture may still come. If so, the Go Live waits longer. */
  readonly isPictureDue: () => boolean;
  readonly onOver: () => void;
}

export class GoLiveLimit {
  #timer: NodeJS.Timeout | undefined;

  constructor(private readonly world: GoLiveLimitWorld) {}

  expectFirstPicture(): void {
    this.#wait(FIRST_PICTURE_MS);
  }

  /** Called when a broadcast goes off air. */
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
