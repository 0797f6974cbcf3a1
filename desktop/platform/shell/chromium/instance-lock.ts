/**
 * Allows one running app for each data folder. The running app listens on a socket, and later launches connect to it.
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { connect, createServer } from 'node:net';

/** Resolves with a function that gives the lock back, or with undefined when another instance has the lock. */
export async function takeInstanceLock(dataDir: string, onKnock: () => void): Promise<(() => void) | undefined> {
  // A leading NUL makes a socket without a file. The socket disappears together with its process.
  const path = `\0vesk-stream-${createHash('sha256').update(dataDir).digest('hex')}`;
  const server = createServer((knock) => {
    knock.destroy();
    onKnock();
  });
  try {
    await once(server.listen(path), 'listening');
  } catch {
    // Another instance has the lock. The connection tells that instance of this launch, unless it is just ending.
    const knock = connect(path).on('error', () => undefined);
    await once(knock, 'close');
    return undefined;
  }
  server.unref();
  return () => void server.close();
}
