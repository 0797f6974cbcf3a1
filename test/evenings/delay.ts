/**
 * Remembers which stream delay the streamer has set, and calculates the shortest and the longest delay that the test
 * accepts.
 */
import { steadyNow } from '#platform/os/steady-clock.ts';
import { HANG_MS } from './stage.ts';

const LONGEST_DELAY_MS = 43_000;
/**
 * Viewers can get the program later than the streamer has set, by up to this time in ms. It is the longest time between
 * two key frames.
 */
const GROUP_MS = 4000;
/** How much shorter the stream delay can get when the app switches from one source to another, in ms. */
const SWITCHING_MS = 10_000;
/**
 * The shortest delay that the test accepts after a source has come or gone, in ms. The app can fill a gap with delayed
 * pictures, so that almost no delay is left.
 */
const LIVE_MS = 10;

export class Delay {
  /** Whether viewers still get the delayed part of the broadcast after a Stop. Otherwise the app cuts that part off. */
  playsOut = true;
  /** The stream delay that is set, in ms. Undefined while the delay is changing. */
  #ms: number | undefined = 0;
  #changedAt = 0;
  /** If a picture was recorded before this time, the test accepts that viewers get it without a delay. */
  #since = 0;
  /**
   * If a source has come or gone after this time, the test accepts that almost no delay is left. Otherwise, the test
   * expects the full stream delay.
   */
  #steadyFrom = 0;
  /** The stream delay that the app last reported, in seconds. */
  #targetSec = 0;
  /**
   * When the streamer last raised the stream delay. Raising the delay also repairs a delay that had become too short
   * because a source had failed.
   */
  #raisedAt = 0;
  /**
   * Whether the streamer has ended the stream delay with "drain" during this broadcast. The test then accepts pictures
   * without a delay until the broadcast ends.
   */
  #isDrained = false;
  #isUsed = false;
  /**
   * The stream delay that the test expects from the app, in seconds. Undefined if the test accepts any delay, for
   * example after two changes within seconds.
   */
  #wantedSec: number | undefined;

  change(wantedSec?: number, how: 'set' | 'drain' = 'set'): void {
    this.#wantedSec = this.#ms === undefined ? undefined : wantedSec;
    this.#ms = undefined;
    this.#changedAt = steadyNow();
    this.#isDrained ||= how === 'drain';
    this.#isUsed = true;
  }

  /** The stream delay that is set, in seconds. Undefined while the delay is changing. */
  get sec(): number | undefined {
    return this.#ms === undefined ? undefined : this.#ms / 1000;
  }

  /** Returns whether the stream delay is already set to `sec` seconds. If so, setting it again changes nothing. */
  isSetTo(sec: number): boolean {
    return this.#ms === sec * 1000;
  }

  /** Gives the app more time to change the stream delay, for example after the PC has slept. */
  allowMoreTime(): void {
    if (this.#ms === undefined) this.#changedAt = steadyNow();
  }

  /**
   * Notes that the media process has crashed. If the stream delay was just changing, the test accepts any new delay,
   * because the crash can undo the change.
   */
  mayBeLost(): void {
    this.#wantedSec = undefined;
  }

  /**
   * Notes the stream delay that the app reports. Returns false if the app has had time to change the delay, but the
   * delay isn't what the streamer wanted.
   */
  look(heardAt: number | undefined, targetSec: number): boolean {
    if (targetSec > this.#targetSec) this.#raisedAt = steadyNow();
    this.#targetSec = targetSec;
    const isHeard = heardAt !== undefined && steadyNow() > Math.max(heardAt, this.#changedAt) + 2 * HANG_MS;
    if (this.#ms !== undefined || !isHeard) return true;
    this.#ms = targetSec * 1000;
    this.#since = steadyNow();
    this.#steadyFrom = Math.max(this.#steadyFrom, Math.min(this.#changedAt, this.#raisedAt) - LONGEST_DELAY_MS);
    return this.#wantedSec === undefined || this.#wantedSec === targetSec;
  }

  broadcastEnds(): void {
    this.#isDrained = false;
    this.programEnds();
  }

  /**
   * Notes that the broadcast has ended, or that this PC no longer gets the phone's picture. The test accepts that
   * viewers get the last pictures from before that moment without a delay.
   */
  programEnds(): void {
    this.#since = this.#steadyFrom = steadyNow();
  }

  get isSet(): boolean {
    return Boolean(this.#ms);
  }

  /**
   * Returns the shortest delay that the test accepts for a picture, in ms. `steadySince` is the time since which all
   * sources have been sending without a break.
   */
  leastMs(recordedAt: number, steadySince: number): number {
    if (!this.#ms || this.#isDrained || recordedAt <= this.#since + HANG_MS) return 0;
    return steadySince < this.#steadyFrom ? this.#ms - SWITCHING_MS : LIVE_MS;
  }

  /** The longest delay that the test accepts for a picture, in ms. */
  get mostMs(): number {
    return this.#isUsed ? LONGEST_DELAY_MS + GROUP_MS : 0;
  }
}
