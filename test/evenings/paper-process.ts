/**
 * A simulated process: several run inside the real one, each with timers of its own. It can hang for a while, and
 * nothing that it began happens after its death.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import type { PaperPc } from './paper-pc.ts';

const current = new AsyncLocalStorage<PaperProcess | undefined>();

export class PaperProcess {
  #isAlive = true;
  /** The calls that wait until the process no longer hangs. Undefined while it doesn't hang. */
  #waiting: (() => void)[] | undefined;
  readonly #atEnd: (() => void)[] = [];

  constructor(
    readonly pid: number,
    readonly pc: PaperPc,
  ) {}

  get isAlive(): boolean {
    return this.#isAlive;
  }

  /** Runs `act` in this process: now, or once the process no longer hangs; never after its end. */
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

  /** `listener` runs outside of every process. */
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

/** Runs `act` in the world around the processes. */
export function outside(act: () => void): void {
  current.run(undefined, act); // `current.exit` does the same, but takes long
}

/** Returns a function that runs `act` in the process that is current now, whichever process calls it. */
export function inThisProcess(act: () => void): () => void {
  const owner = current.getStore();
  return owner ? () => owner.enter(act) : act;
}
