/** Lists the processes that a test left behind, even if their parent is long gone. */
import { randomUUID } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';

const MARK = 'VESK_TEST_WATCH';

/**
 * Marks an environment for all processes that inherit it. Returns a function that lists the marked processes that still
 * run.
 */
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
          return []; // the process ended while we looked
        }
      });
}
