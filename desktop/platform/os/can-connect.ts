/** Whether somebody listens at an address. Windows takes seconds to say that nobody does; an open port answers at once. */
import { connect } from 'node:net';

export function canConnect(host: string, port: number, limitMs: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect({ host, port });
    const finish = (isOpen: boolean) => {
      socket.destroy();
      resolve(isOpen);
    };
    const limit = setTimeout(() => finish(false), limitMs);
    socket.once('close', () => clearTimeout(limit));
    socket.once('connect', () => finish(true));
    socket.once('error', () => finish(false));
  });
}
