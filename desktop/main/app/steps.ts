/** Runs steps in order. If a step fails or takes longer than `limitMs`, the next steps still run. */
import { errorText } from '#shared/error-text.ts';

/** The key of each step begins the log line if the step fails. */
export type Steps = Readonly<Record<string, () => unknown>>;

export interface StepsOptions {
  /** Once this returns true, the remaining steps don't run. */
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

/** Doesn't stop the work of a step that takes too long. */
function within(limitMs: number, run: () => unknown): Promise<unknown> {
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise((_resolve, reject) => {
    timer = setTimeout(() => reject(new Error(`not done after ${limitMs} ms`)), limitMs);
  });
  return Promise.race([run(), limit]).finally(() => clearTimeout(timer));
}
