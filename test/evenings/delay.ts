/**
 * The delay that the streamer has set in this run of the app, and how late viewers may and must see a picture with it.
 */
import { steadyNow } from '#platform/os/steady-clock.ts';
import { HANG_MS } from './stage.ts';

/** The longest delay that an evening sets. */
const LONGEST_MS = 43_000;
/** The program may be later than the set delay by one group of pictures, which lasts up to this long. */
const GROUP_MS = 4000;
/** A switch between two sources that both send may shorten the delay by up to this much. */
const SWITCHING_MS = 10_000;
/**
 * Dropouts may use up nearly all of a delay. Only a picture that reaches viewers sooner than this was not delayed at
 * all.
 */
const LIVE_MS = 10;

export class Delay {
  /** Whether viewers still see after a Stop what the delay holds. */
  playsOut = true;
  /** The delay in force. Undefined while a change is under way. */
  #ms: number | undefined = 0;
  #changedAt = 0;
  /** Pictures recorded after `since` have the delay in force, unless a dropout after `steadyFrom` has shortened it. */
  #since = 0;
  #steadyFrom = 0;
  /**
   * The delay that the app reports, and when the app last raised it: only a raise makes up for what dropouts took off.
   */
  #targetSec = 0;
  #raisedAt = 0;
  /** Whether the delay was drained: the rest of this broadcast may then reach viewers without a delay. */
  #isDrained = false;
  #isUsed = false;
  /**
   * The delay that the streamer has asked for. Undefined if that is unsure, as after two changes at the same moment.
   */
  #wantedSec: number | undefined;

  change(wantedSec?: number, how: 'set' | 'drain' = 'set'): void {
    this.#wantedSec = this.#ms === undefined ? undefined : wantedSec;
    this.#ms = undefined;
    this.#changedAt = steadyNow();
    this.#isDrained ||= how === 'drain';
    this.#isUsed = true;
  }

  /** Whether this delay is in force already. Setting it once more doesn't restore what dropouts took off. */
  isSetTo(sec: number): boolean {
    return this.#ms === sec * 1000;
  }

  /** Gives the app more time for a change: the PC has slept, or a source sends no picture that could be delayed. */
  wait(): void {
    if (this.#ms === undefined) this.#changedAt = steadyNow();
  }

  /** The media process has died, and may not have heard of the latest change. */
  mayBeLost(): void {
    this.#wantedSec = undefined;
  }

  /**
   * Adopts the delay that the app reports, once the app has had time to hear of a change. Returns false if the streamer
   * had asked for another delay.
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

  /** When a broadcast or its source ends while the delay still builds up, viewers see at once what the delay holds. */
  programEnds(): void {
    this.#since = this.#steadyFrom = steadyNow();
  }

  get isSet(): boolean {
    return Boolean(this.#ms);
  }

  /**
   * The least delay with which viewers may see a picture, if every source has sent without a break since `steadySince`.
   */
  leastMs(recordedAt: number, steadySince: number): number {
    if (!this.#ms || this.#isDrained || recordedAt <= this.#since + HANG_MS) return 0;
    return steadySince < this.#steadyFrom ? this.#ms - SWITCHING_MS : LIVE_MS;
  }

  /** The longest delay with which viewers may see a picture. */
  get mostMs(): number {
    return this.#isUsed ? LONGEST_MS + GROUP_MS : 0;
  }
}
