/**
 * Chooses the port of the ingest. Windows reserves ranges of ports for programs such as Hyper-V and Docker, and after
 * some starts of the PC, the usual port is in such a range.
 */
import { canConnect } from '#platform/os/can-connect.ts';
import type { Config } from '#platform/os/config.ts';
import { probeRtmpPort } from '#platform/os/probe-port.ts';

/** Windows usually reserves ranges of 100 ports, so no two tries fall into the same range. */
const STEP = 100;
const STEPS = 30;
const ANSWER_MS = 50;

/** A port that another program uses is returned too, since it may be an earlier run of this app that soon ends. */
export async function chooseIngestPort(
  { rtmpListenHost, rtmpHost, rtmpListenPort: usual }: Pick<Config, 'rtmpListenHost' | 'rtmpHost' | 'rtmpListenPort'>,
  probe = probeRtmpPort,
): Promise<number> {
  for (let port = usual; port <= Math.min(usual + STEPS * STEP, 65_535); port += STEP) {
    const isRefused = (await probe(port, rtmpListenHost))?.code === 'EACCES';
    // `EACCES` means that Windows has reserved the port, or that another program uses it exclusively. Only such a
    // program accepts a connection.
    if (isRefused && !(await canConnect(rtmpHost, port, ANSWER_MS))) continue;
    if (port !== usual) console.log(`[main] Windows has reserved port ${usual}: the ingest uses port ${port}`);
    return port;
  }
  return usual;
}
