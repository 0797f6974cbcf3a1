/** Lets a program hang without dying. A signal alone takes effect only after a moment. */
import { readdirSync, readFileSync } from 'node:fs';
import { eventually } from './eventually.ts';

/** Resolves when the program stands still. `SIGCONT` lets it go on. */
export async function freeze(pid: number): Promise<void> {
  process.kill(pid, 'SIGSTOP');
  const threads = `/proc/${pid}/task`;
  await eventually(() =>
    readdirSync(threads).every((id) => /\) [Tt] /.test(readFileSync(`${threads}/${id}/stat`, 'utf8'))),
  );
}
