/** Starts a child process with Node.js, and exchanges messages with it over Node's own channel. */
import { fork } from 'node:child_process';
import type { Port, UtilityProcess, UtilityProcessOptions } from '../shell.ts';

export function startUtilityProcess({ module, env }: UtilityProcessOptions): UtilityProcess {
  // `detached` makes sure that Ctrl-C in a terminal reaches only the app, which then ends its child processes itself.
  const child = fork(module, [], { env, silent: true, serialization: 'advanced', detached: true });
  const { stdout, stderr } = child;
  if (!stdout || !stderr) throw new Error('a child process without output');

  let isHandedOver = false;
  const kept: unknown[] = [];
  const send = (message: unknown) => {
    if (child.connected) child.send(message as object, () => undefined);
  };
  const port: Port = {
    post: (message) => (isHandedOver ? send(message) : void kept.push(message)),
    onMessage: (listener) => void child.on('message', listener),
  };

  return {
    pid: () => child.pid,
    stdout,
    stderr,
    port,
    handOverPort() {
      isHandedOver = true;
      // The first message, null, only tells the child process that it may start to use the connection.
      for (const message of [null, ...kept.splice(0)]) send(message);
    },
    onStart: (listener) => void child.once('spawn', listener),
    onExit: (listener) => void child.once('exit', (code) => listener(code ?? 1)),
    kill: () => void child.kill('SIGKILL'),
  };
}
