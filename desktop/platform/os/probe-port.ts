/** Whether this program could listen on a port. It does so for an instant, and gives the port back. */
import { once } from 'node:events';
import { createServer } from 'node:net';

/** The reason why the port can't be listened on; undefined when it is free. */
export async function probeRtmpPort(
  port: number,
  host = '0.0.0.0',
): Promise<{ code?: string; message: string } | undefined> {
  const probe = createServer();
  try {
    await once(probe.listen(port, host), 'listening');
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException;
    return code ? { code, message } : { message };
  }
  probe.close();
  await once(probe, 'close');
  return undefined;
}
