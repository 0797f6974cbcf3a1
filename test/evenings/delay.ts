/** The delay as the streamer knows it in this run of the app, and with it how late viewers may and have to be. */
import { steadyNow } from '#platform/os/steady-clock.ts';
import { HANG_MS } from './stage.ts';

/** The longest of the evening's delays. */
const LONGEST_MS = 43_000;
/** A group of pictures, by which the program may be later than asked for. */
const GROUP_MS = 4000;
/** What is lost of the delay when the program goes from one source to another that is there as well. */
const SWITCHING_MS = 10_000;
/** A picture that comes sooner has passed by the delay, of which dropouts can leave hardly more. */
const LIVE_MS = 10;

export class Delay {
  /** On Stop, viewers still see what the delay holds. */
  playsOut = true;
  /** None while a change is under way. */
  #ms: number | undefined = 0;
  #changedAt = 0;
  /** In force for what is recorded later than `since`. What was lost from `steadyFrom` on may be missing of it. */
  #since = 0;
  #steadyFrom = 0;
  /** The program's own word, and when it last became longer: only then does what was lost come back. */
  #targetSec = 0;
  #raisedAt = 0;
  /** After what was held, the rest of this broadcast may pass as it is. */
  #isDrained = false;
  #isUsed = false;
  /** What was asked for; none while nobody can tell, as with two wishes in the same moment. */
  #wantedSec: number | undefined;

  change(wantedSec?: number, how: 'set' | 'drain' = 'set'): void {
    this.#wantedSec = this.#ms === undefined ? undefined : wantedSec;
    this.#ms = undefined;
    this.#changedAt = steadyNow();
    this.#isDrained ||= how === 'drain';
    this.#isUsed = true;
  }

  /** What dropouts have left of it doesn't grow when it is set once more. */
  isSetTo(sec: number): boolean {
    return this.#ms === sec * 1000;
  }

  /** Nothing can be told yet: the PC sleeps, or no source shows a picture that could be delayed. */
  wait(): void {
    if (this.#ms === undefined) this.#changedAt = steadyNow();
  }

  /** The media process has died, and with it maybe the wish. */
  mayBeLost(): void {
    this.#wantedSec = undefined;
  }

  /**
   * Takes the program at its word once it must have heard of the change. From then on it has to keep it. False when it
   * has another delay than it was told.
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

  /** When the broadcast or its source ends while the delay builds, viewers see at once what is held. */
  programEnds(): void {
    this.#since = this.#steadyFrom = steadyNow();
  }

  get isSet(): boolean {
    return Boolean(this.#ms);
  }

  /** How late viewers have to see a picture, if every source has sent without a break since `steadySince`. */
  leastMs(recordedAt: number, steadySince: number): number {
    if (!this.#ms || this.#isDrained || recordedAt <= this.#since + HANG_MS) return 0;
    return steadySince < this.#steadyFrom ? this.#ms - SWITCHING_MS : LIVE_MS;
  }

  /** How late viewers may see a picture. */
  get mostMs(): number {
    return this.#isUsed ? LONGEST_MS + GROUP_MS : 0;
  }
}
