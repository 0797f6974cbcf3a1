/** The port to the main process, as a utility process finds it: in Electron, or as a plain child of Node. */
import type { Port } from './shell.ts';

/** Electron's ports, as far as they are used here. This module runs without Electron too. */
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

/** Calls `onPort` once, when the main process has handed the port over. False: there is no main process. */
export function receiveParentPort(onPort: (port: Port) => void): boolean {
  const { parentPort } = process as { parentPort?: ElectronPort };
  if (parentPort) {
    parentPort.once('message', ({ ports }) => onPort(wrapElectronPort(ports[0] ?? parentPort)));
    return true;
  }
  if (!process.send) return false;
  process.once('message', () => {
    onPort({
      // Without a callback, a main process that has gone would be an error that ends this one.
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
