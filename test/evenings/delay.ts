/**
 * Remembers which stream delay the streamer has set, and calculates the shortest and the longest delay that the evening
 * accepts.
 */
import { steadyNow } from '#platform/os/steady-clock.ts';
import { HANG_MS } from './stage.ts';

/** The longest stream delay that is set on a simulated evening, in ms. */
const LONGEST_MS = 43_000;
/**
 * By how much the real delay of the program can exceed the stream delay that the streamer has set, in ms: the longest
 * time between two key frames.
 */
const GROUP_MS = 4000;
/** By how much the stream delay can shrink when the app switches between two sources that both send, in ms. */
const SWITCHING_MS = 10_000;
/**
 * The shortest delay that the evening accepts after a source has failed, in ms. The app uses up the stream delay to
 * fill the gap, so almost no delay is left.
 */
const LIVE_MS = 10;

export class Delay {
  /**
   * What a Stop does with the delayed part of the broadcast: true if viewers still get that part, false if the app cuts
   * it off.
   */
  playsOut = true;
  /** The stream delay with which viewers get the program now, in ms. Undefined while the delay is changing. */
  #ms: number | undefined = 0;
  #changedAt = 0;
  /** The evening expects the stream delay only for pictures that were recorded after this time. */
  #since = 0;
  /**
   * The evening expects the full stream delay only if no source has failed since this time. A failed source shortens
   * the delay, because the app fills the gap with delayed pictures.
   */
  #steadyFrom = 0;
  /** The stream delay that the app has reported last, in seconds. */
  #targetSec = 0;
  /**
   * When the stream delay was last set to a higher value. If a failed source has shortened the delay, the delay gets
   * back its full length only when a higher value is set.
   */
  #raisedAt = 0;
  /**
   * Whether the streamer has ended the stream delay during the present broadcast without cutting off the delayed part.
   * From then on, the evening accepts pictures without a delay.
   */
  #isDrained = false;
  #isUsed = false;
  /**
   * The stream delay that the streamer wants. Undefined if nobody can tell, for example after two changes at the same
   * moment.
   */
  #wantedSec: number | undefined;

  change(wantedSec?: number, how: 'set' | 'drain' = 'set'): void {
    this.#wantedSec = this.#ms === undefined ? undefined : wantedSec;
    this.#ms = undefined;
    this.#changedAt = steadyNow();
    this.#isDrained ||= how === 'drain';
    this.#isUsed = true;
  }

  /**
   * Returns whether the stream delay is already set to `sec` seconds. If so, setting it again changes nothing, even if
   * a failed source has shortened the delay.
   */
  isSetTo(sec: number): boolean {
    return this.#ms === sec * 1000;
  }

  /** Gives the app more time to change the stream delay, because the PC has slept or no source sends a picture. */
  wait(): void {
    if (this.#ms === undefined) this.#changedAt = steadyNow();
  }

  /**
   * Notes that the media process has crashed. It is possible that the new media process doesn't know the latest change
   * of the stream delay.
   */
  mayBeLost(): void {
    this.#wantedSec = undefined;
  }

  /**
   * Takes over the stream delay that the app reports, if the app has had time to learn of the last change. Returns
   * false if the streamer wanted another delay.
   */
  look(heardAt: number | undefined, targetSec: number): boolean {
    if (targetSec > this.#targetSec) this.#raisedAt = steadyNow();
    this.#targetSec = targetSec;
    const isHeard = heardAt !== undefined && steadyNow() > Math.max(heardAt, this.#changedAt) + 2 * HANG_MS;
    if (this.#ms !== undefined || !isHeard) return true;
    this.#ms = targetSec * 1000;
    this.#since = steadyNow();
    this.#steadyFrom = Math.max(this.#steadyFrom, Math.min(this.#changedAt, this.#raisedAt) - LONGEST_MS);
    return this.#wantedSec === undefined || this.#wantedSec === targetSec;
  }

  broadcastEnds(): void {
    this.#isDrained = false;
    this.programEnds();
  }

  /**
   * Notes that a broadcast or its source has ended. If the stream delay was still filling up, viewers see its content
   * at once.
   */
  programEnds(): void {
    this.#since = this.#steadyFrom = steadyNow();
  }

  get isSet(): boolean {
    return Boolean(this.#ms);
  }

  /**
   * Returns the shortest stream delay that the evening accepts for a picture, in ms. All sources have been sending
   * without a break since `steadySince`.
   */
  leastMs(recordedAt: number, steadySince: number): number {
    if (!this.#ms || this.#isDrained || recordedAt <= this.#since + HANG_MS) return 0;
    return steadySince < this.#steadyFrom ? this.#ms - SWITCHING_MS : LIVE_MS;
  }

  /** The longest stream delay that the evening accepts for a picture, in ms. */
  get mostMs(): number {
    return this.#isUsed ? LONGEST_MS + GROUP_MS : 0;
  }
}
