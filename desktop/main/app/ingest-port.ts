/**
 * Chooses the port on which the app receives OBS's picture. Windows reserves ranges of ports for programs such as
 * Hyper-V and Docker. After some starts of the PC, the usual port is in such a range.
 */
import { canConnect } from '#platform/os/can-connect.ts';
import type { Config } from '#platform/os/config.ts';
import { probeRtmpPort } from '#platform/os/probe-port.ts';

/**
 * The distance between two ports that the app tries. Windows usually reserves ranges of 100 ports, so no two tries fall
 * into the same range.
 */
const STEP = 100;
const STEPS = 30;
const ANSWER_MS = 50;

/**
 * Returns the usual port. If Windows has reserved it, tries higher ports in steps of `STEP`. A port that another
 * program uses is returned too, since it may be an earlier run of this app that soon ends.
 */
export async function chooseIngestPort(
  { rtmpListenHost: host, rtmpListenPort: usual }: Pick<Config, 'rtmpListenHost' | 'rtmpListenPort'>,
  probe = probeRtmpPort,
): Promise<number> {
  for (let port = usual; port <= Math.min(usual + STEPS * STEP, 65_535); port += STEP) {
    const isRefused = (await probe(port, host))?.code === 'EACCES';
    // The error `EACCES` means that Windows has reserved the port, or that another program uses the port exclusively.
    // If the app can connect to the port, another program uses it.
    if (isRefused && !(await canConnect(host, port, ANSWER_MS))) continue;
    if (port !== usual) console.log(`[main] Windows has reserved port ${usual}: the ingest uses port ${port}`);
    return port;
  }
  return usual;
}
