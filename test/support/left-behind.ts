/** Finds processes that are still running after a test, even if the process that started them has ended. */
import { randomUUID } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';

const MARK = 'VESK_TEST_WATCH';

/** Marks the environment. Returns a function that lists the running processes that have inherited the mark. */
export function watchProcesses(env = process.env): () => string[] {
  const mark = randomUUID();
  env[MARK] = mark;
  return () =>
    readdirSync('/proc')
      .filter((name) => /^\d+$/.test(name) && Number(name) !== process.pid)
      .flatMap((pid) => {
        try {
          const isOurs = readFileSync(`/proc/${pid}/environ`, 'latin1').includes(`${MARK}=${mark}`);
          return isOurs ? [`${pid} ${readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ').trim()}`] : [];
        } catch {
          return []; // The process has ended in the meantime.
        }
      });
}
