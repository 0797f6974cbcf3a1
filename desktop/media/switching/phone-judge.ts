/**
 * Tells whether source A still works while the studio runs. If the studio shows only the phone, its picture proves
 * nothing, because the studio sends a picture even without the phone.
 */
import { TAG_STALE_MS } from '#shared/irl/source-policy.ts';

/** How long the relay may still deliver the last pictures of a phone that has left. */
const LAST_PICTURES_MS = 10_000;
/** What ffmpeg still holds of a lost phone comes all at once, so data counts only after this time without a pause. */
const STEADY_MS = 500;

export class PhoneJudge {
  /** Whether the phone has taken part in the broadcast, which may then wait for it. */
  #isExpected = false;
  #isAlone = true;
  #countsFrom = 0;
  #heardAt = -Infinity;

  /** Whether source A works only as long as the phone's own stream arrives. */
  get decides(): boolean {
    return this.#isExpected && this.#isAlone;
  }

  /** When source A was last known to work, as far as the phone tells. */
  get heardAt(): number {
    return this.decides ? this.#heardAt : Infinity;
  }

  /** Called for all data of the phone's own stream. */
  hear(now: number): void {
    if (this.#isSilent(now)) this.#countsFrom = Math.max(this.#countsFrom, now + STEADY_MS);
    this.#heardAt = now;
    this.#isExpected ||= now >= this.#countsFrom;
  }

  /** `isAlone` tells whether the studio shows only the phone's picture. */
  setAlone(isAlone: boolean, now: number): void {
    // The studio has gone on without the phone, so the broadcast no longer waits for it.
    if (!this.#isAlone && this.#isSilent(now)) this.forget();
    this.#isAlone = isAlone;
  }

  /** The phone counts again only after its own stream has arrived again. */
  forget(): void {
    this.#isExpected = false;
  }

  /** The phone's broadcast is over. The relay may still deliver old pictures, which don't count for a moment. */
  dismiss(now: number): void {
    this.forget();
    this.#countsFrom = now + LAST_PICTURES_MS;
  }

  #isSilent(now: number): boolean {
    return now - this.#heardAt >= TAG_STALE_MS;
  }
}
