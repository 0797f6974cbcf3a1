/**
 * Makes sure that only one instance of the app runs for each data folder. The running instance listens on a socket, and
 * a second instance finds it by connecting to that socket.
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { connect, createServer } from 'node:net';

/**
 * Resolves with a function that lets another instance of the app start, or with undefined if another instance already
 * runs.
 */
export async function takeInstanceLock(dataDir: string, onKnock: () => void): Promise<(() => void) | undefined> {
  // The socket's name begins with NUL, so that it needs no file and disappears together with its process.
  const path = `\0vesk-stream-${createHash('sha256').update(dataDir).digest('hex')}`;
  const server = createServer((knock) => {
    knock.destroy();
    onKnock();
  });
  try {
    await once(server.listen(path), 'listening');
  } catch {
    // Another instance of the app already runs. Connecting to its socket tells it that the user has started the app
    // again. If that instance ends in the same moment, the connection fails, which does no harm.
    const knock = connect(path).on('error', () => undefined);
    await once(knock, 'close');
    return undefined;
  }
  server.unref();
  return () => void server.close();
}
