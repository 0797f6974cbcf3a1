/** A TCP port that nobody uses now, for programs that can't choose one themselves. */
import { once } from 'node:events';
import { createServer } from 'node:net';

/** Test files that run side by side look for ports in different places. */
const PORTS_EACH = 1000;
const FIRST_PORT = 10_000 + PORTS_EACH * (Number(process.env.VITEST_POOL_ID ?? 0) % 20);
/** Distance between two ports that are handed out: a program may also use the next few ports. */
const STEP = 10;
/** Each process begins at another port, since somebody else may run these tests on the same machine. */
let latest = Math.floor(Math.random() * PORTS_EACH);

/**
 * Returns a free port. The system itself hands out no ports as low as these, so the port stays free until the program
 * opens it.
 */
export async function freePort(): Promise<number> {
  latest = (latest + STEP) % PORTS_EACH;
  const port = FIRST_PORT + latest;
  return (await isFree(port)) ? port : freePort();
}

async function isFree(port: number): Promise<boolean> {
  const server = createServer();
  try {
    await once(server.listen(port, '127.0.0.1'), 'listening');
  } catch {
    return false;
  }
  server.close();
  await once(server, 'close');
  return true;
}
