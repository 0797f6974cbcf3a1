import { once } from 'node:events';
import { createServer } from 'node:net';

/** Resolves with the reason why this process can't listen on the port, or with undefined if it can. */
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
