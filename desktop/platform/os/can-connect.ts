/** Whether somebody listens at an address. Windows takes seconds to say that nobody does; an open port answers at once. */
import { connect } from 'node:net';

export function canConnect(host: string, port: number, limitMs: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect({ host, port });
    const finish = (isOpen: boolean) => {
      socket.destroy();
      resolve(isOpen);
    };
    // An app that was busy for all that time has yet to hear the answer.
    const limit = setTimeout(() => setImmediate(finish, false), limitMs);
    socket.once('close', () => clearTimeout(limit));
    socket.once('connect', () => finish(true));
    socket.once('error', () => finish(false));
  });
}
