/** One running app for each data folder. The holder of the lock listens, and later launches knock there. */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { connect, createServer } from 'node:net';

/** Returns a function that gives the lock back, or nothing when another instance has it. */
export async function takeInstanceLock(dataDir: string, onKnock: () => void): Promise<(() => void) | undefined> {
  // A leading NUL makes a socket name without a file, which is gone with its process.
  const path = `\0vesk-stream-${createHash('sha256').update(dataDir).digest('hex')}`;
  const server = createServer((knock) => {
    knock.destroy();
    onKnock();
  });
  try {
    await once(server.listen(path), 'listening');
  } catch {
    // The name is taken. If its holder is just ending, nobody hears the knock, and nobody needs to.
    const knock = connect(path).on('error', () => undefined);
    await once(knock, 'close');
    return undefined;
  }
  server.unref();
  return () => void server.close();
}
