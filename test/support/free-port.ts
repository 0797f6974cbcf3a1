/** A TCP port that nobody uses now, for programs that can't choose one themselves. */
import { once } from 'node:events';
import { createServer } from 'node:net';

/** Test files that run side by side look for ports in different places. */
const PORTS_EACH = 1000;
const FIRST_PORT = 10_000 + PORTS_EACH * (Number(process.env.VITEST_POOL_ID ?? 0) % 20);
/** A program may take the next few as well. */
const STEP = 10;
/** Somewhere else in each process, for those who run these tests beside us. */
let latest = Math.floor(Math.random() * PORTS_EACH);

/** The system itself gives such a low port to nobody, so it is still free when the program opens it, or opens it again. */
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
