/**
 * The clock of an evening. It jumps from timer to timer and lets all promises settle in between; an ordinary fake clock
 * takes a real millisecond for each of the thousands of timers.
 */
import { vi } from 'vitest';
import { steadyNow } from '#platform/os/steady-clock.ts';

const { setImmediate: nextTurn } = globalThis;
const TIMERS = [
  'setTimeout',
  'setInterval',
  'setImmediate',
  'clearTimeout',
  'clearInterval',
  'clearImmediate',
] as const;

class Timer {
  at = 0;
  isSet = false;
  isCleared = false;

  constructor(
    private readonly clock: PaperClock,
    private readonly ms: number,
    readonly run: () => void,
  ) {
    this.refresh();
  }

  refresh(): this {
    this.at = steadyNow() + this.ms;
    this.clock.set(this);
    return this;
  }

  ref(): this {
    return this;
  }

  unref(): this {
    return this;
  }

  hasRef(): boolean {
    return true;
  }
}

type Run = (...args: unknown[]) => void;

export class PaperClock {
  /** The timer that is due next comes first. */
  #timers: Timer[] = [];
  #isStopped = false;
  #sleptMs = 0;

  /** `wrap` gets each callback when its timer is set, and returns the function to run in its place. */
  constructor(now: number, wrap: (run: () => void) => () => void) {
    vi.useFakeTimers({ now, toFake: ['Date', 'performance'] });
    const timer = (run: Run, ms: number, isRepeated: boolean, args: unknown[]) => {
      const turn = () => {
        // The timer may have been cleared while it was due in a process that stood still.
        if (created.isCleared) return;
        // The next run of a repeated timer counts from this run, however late this run is.
        if (isRepeated) created.refresh();
        run(...args);
      };
      const created: Timer = new Timer(this, Math.max(1, Math.floor(ms) || 1), wrap(turn));
      return created;
    };
    const clear = (timer?: Timer) => {
      if (!timer) return;
      timer.isCleared = true;
      this.#remove(timer);
    };
    const fakes = {
      setTimeout: (run: Run, ms = 1, ...args: unknown[]) => timer(run, ms, false, args),
      setInterval: (run: Run, ms = 1, ...args: unknown[]) => timer(run, ms, true, args),
      setImmediate: (run: Run, ...args: unknown[]) => timer(run, 1, false, args),
      clearTimeout: clear,
      clearInterval: clear,
      clearImmediate: clear,
    } satisfies Record<(typeof TIMERS)[number], unknown>;
    for (const name of TIMERS) vi.stubGlobal(name, fakes[name]);
  }

  get timerCount(): number {
    return this.#timers.length;
  }

  /** The present time in ms, less all the time that the PC has slept. */
  get awakeNow(): number {
    return steadyNow() - this.#sleptMs;
  }

  set(timer: Timer): void {
    this.#remove(timer);
    if (this.#isStopped) return;
    const place = this.#timers.findLastIndex(({ at }) => at <= timer.at) + 1;
    this.#timers.splice(place, 0, timer);
    timer.isSet = true;
  }

  async advance(ms: number): Promise<void> {
    const until = steadyNow() + ms;
    for (let next = this.#timers[0]; next && next.at <= until; next = this.#timers[0]) {
      vi.advanceTimersByTime(Math.max(0, next.at - steadyNow()));
      this.#remove(next);
      next.run();
      // A tick comes only once all promises have settled, and much sooner than another turn of the event loop.
      await new Promise<void>((resolve) => process.nextTick(resolve));
    }
    vi.advanceTimersByTime(until - steadyNow());
    await new Promise((resolve) => nextTurn(resolve));
  }

  /** Lets time pass without running any timer. All timers that came due meanwhile run late. */
  sleep(ms: number): void {
    this.#sleptMs += ms;
    vi.advanceTimersByTime(ms);
  }

  /** Puts back only the wall clock: `performance.now` goes on as before. */
  putBack(ms: number): void {
    vi.setSystemTime(Date.now() - ms);
  }

  stop(): void {
    this.#isStopped = true;
    this.#timers = [];
    vi.unstubAllGlobals();
    vi.useRealTimers();
  }

  #remove(timer: Timer): void {
    if (timer.isSet) this.#timers.splice(this.#timers.indexOf(timer), 1);
    timer.isSet = false;
  }
}
