/** The delay that the streamer has set in this run of the app: what was asked for, and what the program has answered. */
import { recordOf } from '#shared/outside-data.ts';
import type { App } from './app.ts';
import { HANG_MS } from './stage.ts';

/** No sum of the evening's pauses, after which a dropout would leave next to nothing of the delay. */
export const DELAYS_SEC = [13, 28, 43] as const;
/** A group of pictures, by which the program may be later than asked for. */
const GROUP_MS = 4000;

/** What is lost of it when the program goes from one source to another that is there as well. */
const SWITCHING_MS = 10_000;
/** A picture that comes sooner has passed by the delay, of which dropouts can leave hardly more. */
const LIVE_MS = 10;

/** The media process may die before it answers. */
const CRASHED = () => {};

export class Delay {
  /** On Stop, viewers still see what the delay holds. */
  playsOut = true;
  /** In force for what is recorded later than `since`. What was lost from `steadyFrom` on may be missing of it. */
  #ms = 0;
  #since = 0;
  #steadyFrom = 0;
  #longestMs = 0;
  #requests = 0;

  get isSet(): boolean {
    return this.#ms > 0;
  }

  /** How late viewers have to see a picture, if every source has sent without a break since `steadySince`. */
  leastMs(recordedAt: number, steadySince: number): number {
    if (!this.isSet || recordedAt < this.#since + HANG_MS) return 0;
    return steadySince < this.#steadyFrom ? this.#ms - SWITCHING_MS : LIVE_MS;
  }

  /** How late viewers may see a picture. */
  get longestMs(): number {
    return this.#longestMs > 0 ? this.#longestMs + GROUP_MS : 0;
  }

  set({ ask }: App, sec: number): void {
    const request = ++this.#requests;
    const before = this.#ms;
    const ms = sec * 1000;
    this.#ms = Math.min(before, ms);
    this.#longestMs = Math.max(this.#longestMs, ms);
    const take = (answer: unknown) => {
      if (request !== this.#requests) return;
      const isAccepted = recordOf(answer).ok === true;
      if (isAccepted) this.#longestMs = ms;
      if (isAccepted && ms !== before) {
        this.#since = Date.now();
        this.#steadyFrom = Date.now() - before;
      }
      // Where there is nothing on air to change, a removal is refused and still holds.
      this.#ms = isAccepted || sec === 0 ? ms : before;
    };
    ask('delay.set', { sec, opts: { jumpCutConfirmed: true } }, take, CRASHED);
  }

  cut({ ask }: App): void {
    const request = this.#end();
    const take = () => {
      if (request === this.#requests) this.#longestMs = 0;
    };
    ask('delay.cutNow', undefined, take, CRASHED);
  }

  /** After what is held, viewers see the program as it is. */
  drain({ ask }: App): void {
    this.#end();
    ask('delay.drain', undefined, () => {}, CRASHED);
  }

  setPlayout({ ask }: App, on: boolean): void {
    this.playsOut = on;
    ask('delay.drainOnStop', { on });
  }

  /** When the broadcast or its source ends while the delay builds, viewers see at once what is held. */
  programEnds(): void {
    this.#since = Date.now();
    this.#steadyFrom = Date.now();
  }

  #end(): number {
    this.#ms = 0;
    return ++this.#requests;
  }
}
