/** A simulated clock that jumps from one timer to the next, so that hours pass in seconds. vitest's is much slower. */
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

/** Lets the callbacks of settled promises run. `nextTick` does that much faster than a full turn of the event loop. */
const settled = () => new Promise<void>((resolve) => process.nextTick(resolve));

export class PaperClock {
  /** The timer that ends next comes first. */
  #timers: Timer[] = [];
  #isStopped = false;
  #sleptMs = 0;

  /** `wrap` gets the callback of each new timer, and returns the function that runs in its place. */
  constructor(now: number, wrap: (run: () => void) => () => void) {
    vi.useFakeTimers({ now, toFake: ['Date', 'performance'] });
    const timer = (run: Run, ms: number, isRepeated: boolean, args: unknown[]) => {
      const turn = () => {
        // A timer can be cleared while its process hangs. Its callback must not run after that.
        if (created.isCleared) return;
        // A repeated timer runs again a full interval from now, even if the present run is late.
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

  /** Stands still while the PC sleeps. */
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
    // Without this turn, an app that has just started would take its first steps only after this time.
    await settled();
    for (let next = this.#timers[0]; next && next.at <= until; next = this.#timers[0]) {
      vi.advanceTimersByTime(Math.max(0, next.at - steadyNow()));
      this.#remove(next);
      next.run();
      await settled();
    }
    vi.advanceTimersByTime(until - steadyNow());
    await new Promise((resolve) => nextTurn(resolve));
  }

  /** Time passes, but no timer runs. Timers that end during the sleep run afterwards. */
  sleep(ms: number): void {
    this.#sleptMs += ms;
    vi.advanceTimersByTime(ms);
  }

  /** `performance.now` isn't affected, as on a real PC. */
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
