/** Retries what Windows refuses while another program has the file open. Virus scanners open every new file. */
import { rmSync } from 'node:fs';
import { recordOf } from '#shared/outside-data.ts';
import { sleep } from './sleep.ts';

/** Windows also gives these errors if the app has no right to change the file, so the retries need a time limit. */
const REFUSALS: readonly unknown[] = ['EACCES', 'EBUSY', 'ENOTEMPTY', 'EPERM'];
const PATIENCE_MS = 1000;
const PAUSE_MS = 20;

/** Blocks this process while it retries, for up to 1 s. */
export function whenFree<Answer>(act: () => Answer): Answer {
  const end = performance.now() + PATIENCE_MS;
  for (;;) {
    try {
      return act();
    } catch (error) {
      if (!isBusy(error) || performance.now() >= end) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, PAUSE_MS);
    }
  }
}

/** Like `whenFree`, but without blocking this process. */
export async function soonFree<Answer>(act: () => Answer): Promise<Answer> {
  const end = performance.now() + PATIENCE_MS;
  for (;;) {
    try {
      return act();
    } catch (error) {
      if (!isBusy(error) || performance.now() >= end) throw error;
    }
    await sleep(PAUSE_MS);
  }
}

const isBusy = (error: unknown) => process.platform === 'win32' && REFUSALS.includes(recordOf(error).code);

/** For what nobody needs any more. Never throws. */
export function discard(path: string): void {
  try {
    whenFree(() => rmSync(path, { recursive: true, force: true }));
  } catch {
    // What can't be removed stays.
  }
}
