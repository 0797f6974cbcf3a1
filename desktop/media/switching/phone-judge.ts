/**
 * Decides how the app finds out whether source A still works while the studio runs: from the studio's picture, or from
 * the phone's own stream. The studio's picture proves nothing if it shows only the phone, because the studio sends a
 * picture even without the phone.
 */
import { TAG_STALE_MS } from '#shared/irl/source-policy.ts';

/** How long the relay may still deliver the last pictures of a phone that has left. */
const LAST_PICTURES_MS = 10_000;
/**
 * How long the phone's own stream must deliver data after a pause before it counts. What ffmpeg still holds of a lost
 * phone comes all at once.
 */
const STEADY_MS = 500;

export class PhoneJudge {
  /** Whether the phone has taken part in the broadcast, so that the broadcast may wait for it. */
  #isExpected = false;
  #isAlone = true;
  #countsFrom = 0;
  #heardAt = -Infinity;

  /** Whether source A works only as long as the phone's own stream arrives. */
  get decides(): boolean {
    return this.#isExpected && this.#isAlone;
  }

  /** Called when the phone's own stream delivers data. */
  hear(now: number): void {
    if (this.#isSilent(now)) this.#countsFrom = Math.max(this.#countsFrom, now + STEADY_MS);
    this.#heardAt = now;
    this.#isExpected ||= now >= this.#countsFrom;
  }

  /** Takes note of whether the phone's picture is all that the studio shows. */
  setAlone(isAlone: boolean, now: number): void {
    // The studio has gone on without the phone, so the broadcast no longer waits for it.
    if (!this.#isAlone && this.#isSilent(now)) this.forget();
    this.#isAlone = isAlone;
  }

  /** Makes the phone count only after its own stream has arrived again. */
  forget(): void {
    this.#isExpected = false;
  }

  /**
   * Called when the phone's broadcast is over. For a moment, the app ignores the phone's pictures, because the relay
   * may still deliver old pictures.
   */
  dismiss(now: number): void {
    this.forget();
    this.#countsFrom = now + LAST_PICTURES_MS;
  }

  #isSilent(now: number): boolean {
    return now - this.#heardAt >= TAG_STALE_MS;
  }
}
