/** Starts a child process with Electron, and connects it to this process with a pair of message ports. */
import type { Readable } from 'node:stream';
import type { UtilityProcess, UtilityProcessOptions } from '../shell.ts';
import type { Electron } from './electron.ts';

export function startUtilityProcess(
  { MessageChannelMain, utilityProcess }: Electron,
  { module, name, env }: UtilityProcessOptions,
): UtilityProcess {
  const child = utilityProcess.fork(module, [], { serviceName: name, env, stdio: 'pipe' });
  const { port1: ourEnd, port2: theirEnd } = new MessageChannelMain();
  const { stdout, stderr } = child;
  if (!stdout || !stderr) throw new Error('a utility process without output');
  // The event `exit` always follows.
  child.on('error', () => undefined);
  return {
    pid: () => child.pid,
    stdout: stdout as Readable,
    stderr: stderr as Readable,
    port: {
      post: (message) => ourEnd.postMessage(message),
      onMessage(listener) {
        ourEnd.on('message', ({ data }) => listener(data));
        ourEnd.start();
      },
    },
    handOverPort: () => child.postMessage(null, [theirEnd]),
    onStart: (listener) => void child.once('spawn', listener),
    onExit: (listener) => void child.once('exit', listener),
    kill: () => void child.kill(),
  };
}
