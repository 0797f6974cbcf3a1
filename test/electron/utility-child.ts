/** Runs first in each utility process, and connects it with the app. */
import { EventEmitter } from 'node:events';

const parentPort = new EventEmitter();
const port = Object.assign(new EventEmitter(), {
  postMessage: (message: unknown) => void process.send?.(message, undefined, undefined, () => undefined),
  start: () => void process.on('message', ({ data }: { data: unknown }) => port.emit('message', { data, ports: [] })),
});
// Node.js keeps messages until somebody listens.
parentPort.once('newListener', () =>
  process.once('message', ({ data }: { data: unknown }) => parentPort.emit('message', { data, ports: [port] })),
);
Object.assign(process, { parentPort });
// Utility processes don't outlive the app.
process.on('disconnect', () => process.kill(process.pid, 'SIGKILL'));
