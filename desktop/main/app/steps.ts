/** Runs steps in order. A step that fails or takes longer than `limitMs` doesn't stop the steps after it. */
import { errorText } from '#shared/error-text.ts';

/** Each key begins the log line that is written if its step fails. */
export type Steps = Readonly<Record<string, () => unknown>>;

export interface StepsOptions {
  /** Asked before each step: true ends the sequence. */
  readonly isOver?: () => boolean;
  readonly limitMs?: number;
}

export async function runSteps(steps: Steps, { isOver, limitMs }: StepsOptions = {}): Promise<void> {
  for (const [failure, run] of Object.entries(steps)) {
    if (isOver?.()) return;
    try {
      await (limitMs === undefined ? run() : within(limitMs, run));
    } catch (error) {
      console.error(`${failure}: ${errorText(error)}`);
    }
  }
}

/** A step that takes too long is given up, but its work runs on by itself. */
function within(limitMs: number, run: () => unknown): Promise<unknown> {
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise((_resolve, reject) => {
    timer = setTimeout(() => reject(new Error(`not done after ${limitMs} ms`)), limitMs);
  });
  return Promise.race([run(), limit]).finally(() => clearTimeout(timer));
}
