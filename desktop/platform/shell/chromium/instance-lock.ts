/** One instance of the app runs for each data folder. It listens on a socket, to which a second instance connects. */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { connect, createServer } from 'node:net';

/** Resolves with a function that lets another instance start, or with undefined if another instance already runs. */
export async function takeInstanceLock(dataDir: string, onKnock: () => void): Promise<(() => void) | undefined> {
  // A socket whose name begins with NUL needs no file, and disappears together with its process.
  const path = `\0vesk-stream-${createHash('sha256').update(dataDir).digest('hex')}`;
  const server = createServer((knock) => {
    knock.destroy();
    onKnock();
  });
  try {
    await once(server.listen(path), 'listening');
  } catch {
    // Tells the running instance that the user has started the app again. If that instance ends in the same moment, the
    // connection fails, which does no harm.
    const knock = connect(path).on('error', () => undefined);
    await once(knock, 'close');
    return undefined;
  }
  server.unref();
  return () => void server.close();
}
