/** Returns a function that ends the calls. */
export type Repeat = (ms: number, run: () => void) => () => void;

const byInterval: Repeat = (ms, run) => {
  const interval = setInterval(run, ms);
  return () => clearInterval(interval);
};

/** Can be started and stopped many times, until it is closed. */
export class RepeatingTimer {
  readonly #start: () => () => void;
  #stop: (() => void) | undefined;
  #isClosed = false;

  constructor(ms: number, run: () => void, repeat = byInterval) {
    this.#start = () => repeat(ms, run);
  }

  get isRunning(): boolean {
    return this.#stop !== undefined;
  }

  start(): void {
    if (!this.#isClosed) this.#stop ??= this.#start();
  }

  stop(): void {
    this.#stop?.();
    this.#stop = undefined;
  }

  close(): void {
    this.#isClosed = true;
    this.stop();
  }
}
