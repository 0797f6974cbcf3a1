/** Connects a child process to the app's main process, with Electron or without it. */
import type { Port } from './shell.ts';

/** Like Electron's own type, which only the folder electron/ may import. */
interface ElectronPort {
  postMessage(message: unknown): void;
  on(event: 'message', listener: (event: ElectronMessage) => void): void;
  once(event: 'message', listener: (event: ElectronMessage) => void): void;
  start?(): void;
}

interface ElectronMessage {
  readonly data: unknown;
  readonly ports: readonly ElectronPort[];
}

/** Waits until the main process has opened the connection. Returns false if no main process started this process. */
export function receiveParentPort(onPort: (port: Port) => void): boolean {
  const { parentPort } = process as { parentPort?: ElectronPort };
  if (parentPort) {
    parentPort.once('message', ({ ports }) => onPort(wrapElectronPort(ports[0] ?? parentPort)));
    return true;
  }
  if (!process.send) return false;
  process.once('message', () => {
    onPort({
      // The last argument catches the error of a main process that has ended. The error would end this process, too.
      post: (message) => void process.send?.(message, undefined, undefined, () => undefined),
      onMessage: (listener) => void process.on('message', listener),
    });
  });
  return true;
}

function wrapElectronPort(port: ElectronPort): Port {
  return {
    post: (message) => port.postMessage(message),
    onMessage(listener) {
      port.on('message', ({ data }) => listener(data));
      port.start?.();
    },
  };
}
