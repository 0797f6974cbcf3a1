/**
 * Retries file work that Windows refuses because another program has the file open. Virus scanners open every file that
 * was just written.
 */
import { rmSync } from 'node:fs';
import { recordOf } from '#shared/outside-data.ts';
import { sleep } from './sleep.ts';

/**
 * Errors that Windows gives for a file in use. A file without access rights gives the same errors, so the retries must
 * end.
 */
const REFUSALS: readonly unknown[] = ['EACCES', 'EBUSY', 'ENOTEMPTY', 'EPERM'];
const PATIENCE_MS = 1000;
const PAUSE_MS = 20;

/**
 * Runs `act`, again and again for up to 1 s while another program has the file open. This process stands still
 * meanwhile.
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

/**
 * Runs `act`, again and again for up to 1 s while another program has the file open. This process goes on meanwhile.
 */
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

/** Removes a file or folder that nobody needs any more. */
export function discard(path: string): void {
  try {
    whenFree(() => rmSync(path, { recursive: true, force: true }));
  } catch {
    // The file stays, and the caller goes on without an error.
  }
}
