/** The connection from a utility process to the main process, with Electron and without it. */
import type { Port } from './shell.ts';

/**
 * The part of Electron's ports that is used here. Electron's own types can't be imported, because this module also runs
 * without Electron.
 */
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

/** Calls `onPort` once, when the main process has handed the port over. Returns false without a main process. */
export function receiveParentPort(onPort: (port: Port) => void): boolean {
  const { parentPort } = process as { parentPort?: ElectronPort };
  if (parentPort) {
    parentPort.once('message', ({ ports }) => onPort(wrapElectronPort(ports[0] ?? parentPort)));
    return true;
  }
  if (!process.send) return false;
  process.once('message', () => {
    onPort({
      // Without a callback, a message to a main process that has ended would raise an error and end this process too.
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
