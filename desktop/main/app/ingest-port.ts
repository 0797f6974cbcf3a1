/**
 * Chooses the port of the local ingest. Windows reserves ranges of ports for Hyper-V, WSL and Docker, different ranges
 * after each start of the PC, and the usual RTMP port may be in one of them.
 */
import { canConnect } from '#platform/os/can-connect.ts';
import type { Config } from '#platform/os/config.ts';
import { probeRtmpPort } from '#platform/os/probe-port.ts';

/** Windows usually reserves 100 ports at a time, so a step of 100 leaves the range. */
const STEP = 100;
const STEPS = 30;
const ANSWER_MS = 50;

/**
 * Returns the usual port, or the next port that Windows hasn't reserved. A port that another program uses is returned
 * too: that program may end soon, and may be an earlier run of this app.
 */
export async function chooseIngestPort(
  { rtmpListenHost: host, rtmpListenPort: usual }: Pick<Config, 'rtmpListenHost' | 'rtmpListenPort'>,
  probe = probeRtmpPort,
): Promise<number> {
  for (let port = usual; port <= Math.min(usual + STEPS * STEP, 65_535); port += STEP) {
    const isRefused = (await probe(port, host))?.code === 'EACCES';
    // Windows gives the same error if another program uses the port exclusively.
    if (isRefused && !(await canConnect(host, port, ANSWER_MS))) continue;
    if (port !== usual) console.log(`[main] Windows has reserved port ${usual}: the ingest uses port ${port}`);
    return port;
  }
  return usual;
}
