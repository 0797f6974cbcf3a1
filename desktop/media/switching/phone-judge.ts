/**
 * Decides what shows that the studio's phone is alive: the phone's own feed once it has delivered something, and the
 * studio's picture before that. The picture alone can't tell, since the studio also composes without a phone.
 */

/** For up to this long, the relay still delivers the last pictures of a phone that has left. */
const LAST_PICTURES_MS = 10_000;

export class PhoneJudge {
  #isListenedTo = false;
  #countsFrom = 0;

  get isListenedTo(): boolean {
    return this.#isListenedTo;
  }

  /** A message of the phone's own feed has come. Returns whether the feed decides if the phone is alive. */
  hear(now: number): boolean {
    this.#isListenedTo ||= now >= this.#countsFrom;
    return this.#isListenedTo;
  }

  /** From now on the studio's picture decides, until the phone's own feed delivers again. */
  forget(): void {
    this.#isListenedTo = false;
  }

  /**
   * The phone's broadcast is over. Its feed counts again only if the phone stays connected: the silence of a phone that
   * has left would keep the studio off air after the next Go Live.
   */
  dismiss(now: number): void {
    this.forget();
    this.#countsFrom = now + LAST_PICTURES_MS;
  }
}
