/**
 * Decides how the app finds out whether source A still works. Until the phone's own stream arrives, the app checks
 * whether the studio sends a picture. After that, the app checks the phone's own stream, until the phone's broadcast is
 * over.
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
  #isListenedTo = false;
  #countsFrom = 0;
  #heardAt = -Infinity;

  get isListenedTo(): boolean {
    return this.#isListenedTo;
  }

  /**
   * Called when the phone's own stream delivers data. Returns whether the app now uses this stream, and not the
   * studio's picture, to find out whether source A still works.
   */
  hear(now: number): boolean {
    if (now - this.#heardAt >= TAG_STALE_MS) this.#countsFrom = Math.max(this.#countsFrom, now + STEADY_MS);
    this.#heardAt = now;
    this.#isListenedTo ||= now >= this.#countsFrom;
    return this.#isListenedTo;
  }

  /**
   * Forgets that the phone's own stream has arrived. Until this stream delivers data again, the app checks the studio's
   * picture to find out whether source A works.
   */
  forget(): void {
    this.#isListenedTo = false;
  }

  /**
   * Called when the phone's broadcast is over. For a moment, the app ignores the phone's pictures, because the relay
   * may still deliver old pictures.
   */
  dismiss(now: number): void {
    this.forget();
    this.#countsFrom = now + LAST_PICTURES_MS;
  }
}
