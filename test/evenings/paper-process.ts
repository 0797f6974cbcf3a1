/** Simulates the app's processes, which can hang or end. All of them run inside the test's own process. */
import { AsyncLocalStorage } from 'node:async_hooks';
import type { PaperPc } from './paper-pc.ts';

const current = new AsyncLocalStorage<PaperProcess | undefined>();

export class PaperProcess {
  #isAlive = true;
  /** The calls that wait while the process hangs. Undefined if the process doesn't hang. */
  #waiting: (() => void)[] | undefined;
  readonly #atEnd: (() => void)[] = [];

  constructor(
    readonly pid: number,
    readonly pc: PaperPc,
  ) {}

  get isAlive(): boolean {
    return this.#isAlive;
  }

  /** Runs `act` as a part of this process: later if the process hangs, and never if the process has ended. */
  enter(act: () => void): void {
    if (!this.#isAlive) return;
    if (this.#waiting) this.#waiting.push(act);
    else current.run(this, act);
  }

  standStill(ms: number): void {
    if (this.#waiting) return;
    this.#waiting = [];
    setTimeout(() => {
      const waiting = this.#waiting ?? [];
      this.#waiting = undefined;
      for (const act of waiting) this.enter(act);
    }, ms);
  }

  /** The listener runs as a part of the test, not of a simulated process. */
  onEnd(listener: () => void): void {
    if (this.#isAlive) this.#atEnd.push(listener);
    else outside(listener);
  }

  end(): void {
    if (!this.#isAlive) return;
    this.#isAlive = false;
    for (const listener of this.#atEnd) outside(listener);
  }
}

export function thisProcess(): PaperProcess {
  const process = current.getStore();
  if (!process) throw new Error('no simulated process runs this');
  return process;
}

/** Runs `act` as a part of the test, so that `act` goes on even if a simulated process hangs or ends. */
export function outside(act: () => void): void {
  current.run(undefined, act); // `current.exit` would have the same effect, but takes much longer.
}

/** The returned function runs `act` in the process that is active now, even if another process calls the function. */
export function inThisProcess(act: () => void): () => void {
  const owner = current.getStore();
  return owner ? () => owner.enter(act) : act;
}
