/**
 * Cancels a Go Live if its first picture doesn't come in time, or if all sources are lost for too long. Otherwise, a
 * phone that connects hours later would go on air although the streamer no longer expects it.
 */

/** How long a Go Live waits for its first picture. The phone may still be in the streamer's pocket. */
const FIRST_PICTURE_MS = 10 * 60_000;

export interface GoLiveLimitWorld {
  /** Returns how many seconds a broadcast that has lost every source waits for a source to come back. */
  readonly graceSec: () => number;
  /**
   * Tells whether a Go Live still counts although nothing is on air. Either the first picture hasn't come yet, or the
   * broadcast has lost all its sources.
   */
  readonly isWaiting: () => boolean;
  /** Tells whether a picture may still come. If so, the Go Live waits longer. */
  readonly isPictureDue: () => boolean;
  readonly onOver: () => void;
}

export class GoLiveLimit {
  #timer: NodeJS.Timeout | undefined;

  constructor(private readonly world: GoLiveLimitWorld) {}

  expectFirstPicture(): void {
    this.#wait(FIRST_PICTURE_MS);
  }

  /**
   * Called when a broadcast goes off air. If the streamer hasn't pressed Stop and no source comes back in time, the app
   * cancels the Go Live.
   */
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
