/** A child process of Node's own, whose channel to its parent serves as the port. */
import { fork } from 'node:child_process';
import type { Port, UtilityProcess, UtilityProcessOptions } from '../shell.ts';

export function startUtilityProcess({ module, env }: UtilityProcessOptions): UtilityProcess {
  // Detached: Ctrl-C in a terminal is for the app, which then ends its children itself.
  const child = fork(module, [], { env, silent: true, serialization: 'advanced', detached: true });
  const { stdout, stderr } = child;
  if (!stdout || !stderr) throw new Error('a child process without output');

  let isHandedOver = false;
  const kept: unknown[] = [];
  const send = (message: unknown) => {
    // A child that has exited drops what it is sent.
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
      // In Electron the first message carries the port; here it only says that the rest is for the port.
      for (const message of [null, ...kept.splice(0)]) send(message);
    },
    onStart: (listener) => void child.once('spawn', listener),
    onExit: (listener) => void child.once('exit', (code) => listener(code ?? 1)),
    kill: () => void child.kill('SIGKILL'),
  };
}
