/** Starts the parts of the benchmark as processes of their own. */
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { ownPublisherEnv } from '#platform/rtmp/index.ts';

const children = new Set<ChildProcess>();
process.on('exit', () => {
  for (const child of children) child.kill('SIGKILL');
});
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => process.exit(1));
process.on('disconnect', () => process.exit()); // The process that started this process has ended.

/** Ends the child when this process exits. */
export function own<T extends ChildProcess>(child: T): T {
  children.add(child);
  child.on('exit', () => children.delete(child));
  return child;
}

/** The roles that a process of the benchmark can play, by name. */
export type Roles = Readonly<Record<string, (...args: string[]) => unknown>>;

/** Plays the role that this process was started in, or runs `main` when it was started by hand. */
export async function playRole(roles: Roles, main: () => Promise<void>): Promise<void> {
  const [role = '', ...args] = process.argv.slice(2);
  await (roles[role] ?? main)(...args);
}

/** The role of a program that does nothing, to compare with. */
export function idle(): void {
  setInterval(() => undefined, 60_000);
  process.send!('idle');
}

/** Starts this program again in one of its roles. The role can clean up its memory with `globalThis.gc`. */
export function startRole(role: string, ...args: (string | number)[]): ChildProcess {
  const env = { ...process.env, ...ownPublisherEnv };
  return own(fork(process.argv[1]!, [role, ...args.map(String)], { env, execArgv: ['--expose-gc'] }));
}

/** Starts a role and resolves with its first report. */
export async function start<T>(
  role: string,
  ...args: (string | number)[]
): Promise<{ child: ChildProcess; report: T }> {
  const child = startRole(role, ...args);
  return { child, report: await next<T>(child) };
}

/** The next message of a child process. */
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
