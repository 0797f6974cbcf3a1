/**
 * Retries file work that Windows refuses because another program has the file open. Virus scanners open every file that
 * was just written.
 */
import { rmSync } from 'node:fs';
import { recordOf } from '#shared/outside-data.ts';
import { sleep } from './sleep.ts';

/**
 * Windows gives these errors for a file that another program has open, but also for a file that the app has no right to
 * change. The retries therefore need a time limit.
 */
const REFUSALS: readonly unknown[] = ['EACCES', 'EBUSY', 'ENOTEMPTY', 'EPERM'];
const PATIENCE_MS = 1000;
const PAUSE_MS = 20;

/**
 * Runs `act`, and retries for up to 1 s while another program has the file open. Blocks this process during that time.
 */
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

/** Runs `act`, and retries for up to 1 s while another program has the file open. Doesn't block this process. */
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

/** Removes a file or folder that nobody needs any more. Never throws: what can't be removed stays. */
export function discard(path: string): void {
  try {
    whenFree(() => rmSync(path, { recursive: true, force: true }));
  } catch {
    // If the file or folder can't be removed, it stays there, and the app goes on as if nothing had happened.
  }
}
