/**
 * Windows refuses to move, replace or remove what another program has open, and virus scanners open whatever was just
 * written.
 */
import { rmSync } from 'node:fs';
import { recordOf } from '#shared/outside-data.ts';
import { sleep } from './sleep.ts';

/** Windows answers the same for a file that the streamer has no right to, so patience needs an end. */
const REFUSALS: readonly unknown[] = ['EACCES', 'EBUSY', 'ENOTEMPTY', 'EPERM'];
const PATIENCE_MS = 1000;
const PAUSE_MS = 20;

/** Tries again for up to 1 s. This process stands still meanwhile, as with all file work that isn't awaited. */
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

/** The same, while this process serves others. */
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
    // It stays, and the caller goes on.
  }
}
