/**
 * A process on paper: several run in this one, each with timers of its own. A process can stand still for a while, and
 * when it dies nothing that it began happens any more.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import type { PaperPc } from './paper-pc.ts';

const current = new AsyncLocalStorage<PaperProcess | undefined>();

export class PaperProcess {
  #isAlive = true;
  /** What has to wait until it moves again. */
  #waiting: (() => void)[] | undefined;
  readonly #atEnd: (() => void)[] = [];

  constructor(
    readonly pid: number,
    readonly pc: PaperPc,
  ) {}

  get isAlive(): boolean {
    return this.#isAlive;
  }

  /** Runs `act` in this process: now, or once it no longer stands still; never after its end. */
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
  if (!process) throw new Error('no process on paper runs this');
  return process;
}

/** Runs `act` in the world around the processes. */
export function outside(act: () => void): void {
  current.run(undefined, act); // `exit` does the same, but takes long
}

/** Makes `act` run in the process that is current now. */
export function inThisProcess(act: () => void): () => void {
  const owner = current.getStore();
  return owner ? () => owner.enter(act) : act;
}
