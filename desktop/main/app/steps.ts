/** Runs a sequence in order. No step can stop the ones behind it, and `within` keeps it from holding them up. */
import { errorText } from '#shared/error-text.ts';

/** Each stands under the beginning of its log line when it fails. */
export type Steps = Readonly<Record<string, () => unknown>>;

export async function runSteps(steps: Steps, isOver = () => false): Promise<void> {
  for (const [failure, run] of Object.entries(steps)) {
    if (isOver()) return;
    try {
      await run();
    } catch (error) {
      console.error(`${failure}: ${errorText(error)}`);
    }
  }
}

/** Fails after so long; what it was doing runs on by itself. */
export function within(limitMs: number, run: () => Promise<unknown>): () => Promise<unknown> {
  return () => {
    let timer: NodeJS.Timeout | undefined;
    const limit = new Promise((_resolve, reject) => {
      timer = setTimeout(() => reject(new Error(`not done after ${limitMs} ms`)), limitMs);
    });
    return Promise.race([run(), limit]).finally(() => clearTimeout(timer));
  };
}
