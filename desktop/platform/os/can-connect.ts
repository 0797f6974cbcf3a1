/** An open port answers at once, but Windows takes seconds to report a closed one. */
import { connect } from 'node:net';

export function canConnect(host: string, port: number, limitMs: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect({ host, port });
    const finish = (isOpen: boolean) => {
      socket.destroy();
      resolve(isOpen);
    };
    // After a busy moment, Node may report the time limit before an answer that has already arrived.
    const limit = setTimeout(() => setImmediate(finish, false), limitMs);
    socket.once('close', () => clearTimeout(limit));
    socket.once('connect', () => finish(true));
    socket.once('error', () => finish(false));
  });
}
