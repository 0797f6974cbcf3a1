/**
 * Decides which feed shows that the studio's source is alive. The studio goes on composing without its phone, so the
 * phone's own feed counts once it has delivered something, and the studio's picture counts before that.
 */

/** For up to this long, the relay still delivers the last pictures of a phone that has left. */
const LAST_PICTURES_MS = 10_000;

export class PhoneJudge {
  #isListenedTo = false;
  #countsFrom = 0;

  get isListenedTo(): boolean {
    return this.#isListenedTo;
  }

  /** A message of the phone's feed has come. Answers whether the feed counts. */
  hear(now: number): boolean {
    this.#isListenedTo ||= now >= this.#countsFrom;
    return this.#isListenedTo;
  }

  /** The phone's feed counts no longer, until it delivers again. */
  forget(): void {
    this.#isListenedTo = false;
  }

  /**
   * The phone's broadcast is over, so only a phone that stays connected counts again. The silence of a phone that has
   * left would keep the studio dark for the next Go Live.
   */
  dismiss(now: number): void {
    this.forget();
    this.#countsFrom = now + LAST_PICTURES_MS;
  }
}
