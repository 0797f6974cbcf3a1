/** Remembers which stream delay the streamer has set, and how short and how long the delay may therefore be. */
import { steadyNow } from '#platform/os/steady-clock.ts';
import { HANG_MS } from './stage.ts';

const LONGEST_DELAY_MS = 43_000;
/** Viewers may get the program later than the streamer has set, by up to the longest time between two key frames. */
const GROUP_MS = 4000;
/** How much shorter the delay can get when the app switches from one source to another. */
const SWITCHING_MS = 10_000;
/**
 * The shortest delay after a source has come or gone. The app can fill a gap with delayed pictures, so that almost no
 * delay is left.
 */
const LIVE_MS = 10;

export class Delay {
  /** Whether viewers still get the delayed part of the broadcast after a Stop. Otherwise the app cuts that part off. */
  playsOut = true;
  /** Undefined while the delay is changing. */
  #ms: number | undefined = 0;
  #changedAt = 0;
  /** Pictures that were recorded before this time may reach viewers without a delay. */
  #since = 0;
  /** If a source has come or gone after this time, almost no delay may be left. Otherwise, the full delay is due. */
  #steadyFrom = 0;
  /** The delay that the app last reported. */
  #targetSec = 0;
  /** Raising the delay also repairs a delay that had become too short because a source had failed. */
  #raisedAt = 0;
  /**
   * Whether the streamer has drained the delay during this broadcast. Until the broadcast ends, pictures may then come
   * without a delay.
   */
  #isDrained = false;
  #isUsed = false;
  /** Undefined if the test accepts any delay, for example after two changes within seconds. */
  #wantedSec: number | undefined;

  change(wantedSec?: number, how: 'set' | 'drain' = 'set'): void {
    this.#wantedSec = this.#ms === undefined ? undefined : wantedSec;
    this.#ms = undefined;
    this.#changedAt = steadyNow();
    this.#isDrained ||= how === 'drain';
    this.#isUsed = true;
  }

  /** Undefined while the delay is changing. */
  get sec(): number | undefined {
    return this.#ms === undefined ? undefined : this.#ms / 1000;
  }

  /** Setting the same delay again changes nothing. */
  isSetTo(sec: number): boolean {
    return this.#ms === sec * 1000;
  }

  /** Gives the app more time to change the delay, for example after the PC has slept. */
  allowMoreTime(): void {
    if (this.#ms === undefined) this.#changedAt = steadyNow();
  }

  /** A crash of the media process can undo a change of the delay, so the test accepts any new delay. */
  mayBeLost(): void {
    this.#wantedSec = undefined;
  }

  /** Returns false if the app has had time to change the delay, but the delay isn't what the streamer wanted. */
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
   * The broadcast has ended, or this PC no longer gets the phone's picture. Viewers may get the last pictures from
   * before that moment without a delay.
   */
  programEnds(): void {
    this.#since = this.#steadyFrom = steadyNow();
  }

  /** If the broadcast begins anew, viewers may get the last pictures from before that moment without a delay. */
  mayBeginAnew(): void {
    this.#since = steadyNow();
  }

  get isSet(): boolean {
    return Boolean(this.#ms);
  }

  /** The shortest delay that a picture may have. All sources have been sending without a break since `steadySince`. */
  leastMs(recordedAt: number, steadySince: number): number {
    if (!this.#ms || this.#isDrained || recordedAt <= this.#since + HANG_MS) return 0;
    return steadySince < this.#steadyFrom ? this.#ms - SWITCHING_MS : LIVE_MS;
  }

  get mostMs(): number {
    return this.#isUsed ? LONGEST_DELAY_MS + GROUP_MS : 0;
  }
}
