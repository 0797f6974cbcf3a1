/** Child processes, and the ports through which they talk with the app. */
import { fork } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { join } from 'node:path';

/** What arrives waits until somebody takes it. */
class Port extends EventEmitter {
  #take: ((message: unknown) => void) | undefined;
  readonly #waiting: unknown[] = [];
  other: Port | undefined;

  postMessage = (message: unknown) => this.other?.receive(structuredClone(message));
  start = () => this.passTo((data) => this.emit('message', { data, ports: [] }));

  receive(message: unknown): void {
    if (this.#take) this.#take(message);
    else this.#waiting.push(message);
  }

  passTo(take: (message: unknown) => void): void {
    this.#take = take;
    for (const message of this.#waiting.splice(0)) take(message);
  }
}

export class MessageChannelMain {
  readonly port1 = new Port();
  readonly port2 = new Port();

  constructor() {
    this.port1.other = this.port2;
    this.port2.other = this.port1;
  }
}

class UtilityProcess extends EventEmitter {
  readonly #child;
  readonly stdout;
  readonly stderr;

  constructor(module: string, args: string[], env: NodeJS.ProcessEnv) {
    super();
    const execArgv = ['--require', join(__dirname, 'utility-child.js')];
    this.#child = fork(module, args, { env, execArgv, silent: true, serialization: 'advanced' });
    ({ stdout: this.stdout, stderr: this.stderr } = this.#child);
    this.#child.once('spawn', () => this.emit('spawn'));
    // After `kill`, Electron reports the exit code 0.
    this.#child.once('exit', (code) => this.emit('exit', code ?? 0));
  }

  get pid(): number | undefined {
    return this.#child.exitCode === null && this.#child.signalCode === null ? this.#child.pid : undefined;
  }

  kill = () => this.#child.kill('SIGKILL');

  /** The first message hands over the port, and all others go through it. */
  postMessage(message: unknown, [port]: readonly Port[]): void {
    const send = (data: unknown) => {
      if (this.#child.connected) this.#child.send({ data }, () => undefined);
    };
    send(message);
    port?.passTo(send);
    this.#child.on('message', (data) => port?.postMessage(data));
  }
}

export const utilityProcess = {
  fork: (module: string, args: string[], { env = process.env }) => new UtilityProcess(module, args, env),
};
