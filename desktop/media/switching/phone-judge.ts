/**
 * Says by what the studio's picture is judged. The studio composes on when the phone that it shows is gone, so the
 * phone's own feed tells of the loss. Until that feed has delivered something, the picture is its own sign of life.
 */

/** The relay still delivers this much of a phone that has left. */
const LAST_PICTURES_MS = 10_000;

export class PhoneJudge {
  #isListenedTo = false;
  #countsFrom = 0;

  get isListenedTo(): boolean {
    return this.#isListenedTo;
  }

  /** A message of the phone's feed has come; answers whether it counts. */
  hear(now: number): boolean {
    this.#isListenedTo ||= now >= this.#countsFrom;
    return this.#isListenedTo;
  }

  /** Another session begins, with or without a phone. */
  forget(): void {
    this.#isListenedTo = false;
  }

  /**
   * The streamer has ended the phone's part. Only a phone that stays connected counts again: judged by the silence of
   * one that has left, the studio would stay dark for the next Go Live.
   */
  dismiss(now: number): void {
    this.forget();
    this.#countsFrom = now + LAST_PICTURES_MS;
  }
}
