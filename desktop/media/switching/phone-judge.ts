/**
 * Decides by which stream the app recognises that the phone is still connected to the studio. At first, the studio's
 * picture counts. As soon as the phone's own stream has delivered data, only the phone's own stream counts.
 */

/** How long the relay may still deliver the last pictures of a phone that has left. */
const LAST_PICTURES_MS = 10_000;

export class PhoneJudge {
  #isListenedTo = false;
  #countsFrom = 0;

  get isListenedTo(): boolean {
    return this.#isListenedTo;
  }

  /**
   * Called when data from the phone's own stream has arrived. Returns whether this stream decides if the phone is still
   * connected.
   */
  hear(now: number): boolean {
    this.#isListenedTo ||= now >= this.#countsFrom;
    return this.#isListenedTo;
  }

  /** Lets the studio's picture decide whether source A is alive, until the phone's own stream delivers data again. */
  forget(): void {
    this.#isListenedTo = false;
  }

  /**
   * Called when the phone's broadcast is over. The relay may still deliver the phone's last pictures, which are
   * ignored, because the phone would count as lost when they stop.
   */
  dismiss(now: number): void {
    this.forget();
    this.#countsFrom = now + LAST_PICTURES_MS;
  }
}
