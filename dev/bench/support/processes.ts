/** Starts the parts of a benchmark, such as a server and its readers, in processes of their own. */
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { ownPublisherEnv } from '#platform/rtmp/index.ts';

const children = new Set<ChildProcess>();
process.on('exit', () => {
  for (const child of children) child.kill('SIGKILL');
});
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => process.exit(1));
process.on('disconnect', () => process.exit()); // when the parent process has ended

/** The child process then ends with this process. */
export function own<T extends ChildProcess>(child: T): T {
  children.add(child);
  child.on('exit', () => children.delete(child));
  return child;
}

/** Functions that run in processes of their own, by the name of their role. */
export type Roles = Readonly<Record<string, (...args: string[]) => unknown>>;

/** Runs `main` if the command line names no role. */
export async function playRole(roles: Roles, main: () => Promise<void>): Promise<void> {
  const [role = '', ...args] = process.argv.slice(2);
  await (roles[role] ?? main)(...args);
}

/** Benchmarks compare the app with a process that does nothing. */
export function idle(): void {
  setInterval(() => undefined, 60_000);
  process.send!('idle');
}

/** Starts this program again. `--expose-gc` lets the new process free its memory at once. */
export function startRole(role: string, ...args: (string | number)[]): ChildProcess {
  const env = { ...process.env, ...ownPublisherEnv };
  return own(fork(process.argv[1]!, [role, ...args.map(String)], { env, execArgv: ['--expose-gc'] }));
}

/** Resolves when the process has sent its first message. */
export async function start<T>(
  role: string,
  ...args: (string | number)[]
): Promise<{ child: ChildProcess; report: T }> {
  const child = startRole(role, ...args);
  return { child, report: await next<T>(child) };
}

/** Rejects if the process ends without another message. */
export function next<T>(child: ChildProcess): Promise<T> {
  return new Promise((resolve, reject) => {
    const fail = (): void => reject(new Error('a process of the benchmark has ended early'));
    child.once('exit', fail);
    child.once('message', (message) => {
      child.off('exit', fail);
      resolve(message as T);
    });
  });
}

export async function stop(...stopped: ChildProcess[]): Promise<void> {
  await Promise.all(
    stopped.map(async (child) => {
      if (child.exitCode !== null || child.signalCode !== null) return;
      child.kill('SIGKILL');
      await once(child, 'exit');
    }),
  );
}
