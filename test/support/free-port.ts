/** Finds a free TCP port for programs that can't choose a port by themselves. */
import { once } from 'node:events';
import { createServer } from 'node:net';

/** Test files that run at the same time look for ports in different ranges. */
const PORTS_EACH = 1000;
const FIRST_PORT = 10_000 + PORTS_EACH * (Number(process.env.VITEST_POOL_ID ?? 0) % 20);
/** A program may also use the next few ports. */
const STEP = 10;
/** Begins at random, because other tests may run on the same machine. */
let latest = Math.floor(Math.random() * PORTS_EACH);

/** Lower than all ports that the system gives out by itself, so no other program takes the port before the test. */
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
