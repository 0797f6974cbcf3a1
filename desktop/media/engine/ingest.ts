/** Opens the ports on which the app receives streams and serves previews. It can do without the port for previews. */
import type { Config } from '#platform/os/config.ts';
import { probeRtmpPort } from '#platform/os/probe-port.ts';
import { RtmpServer } from '#platform/rtmp/index.ts';
import { errorText } from '#shared/error-text.ts';
import { isCount } from '#shared/outside-data.ts';

export type ListenerConfig = Pick<Config, 'rtmpListenHost' | 'rtmpListenPort' | 'flvPort'>;

export type OpenedIngest =
  | { ok: true; server: RtmpServer; isFlvServed: boolean }
  | { ok: false; code?: string; message: string; lastError: string };

const OWN_HOST = '127.0.0.1';
/** A server that listens on any of these addresses can also be reached at `OWN_HOST`. */
const COVERING_OWN = [OWN_HOST, 'localhost', '0.0.0.0', '::'];

/** `flvOrigin` is the web origin whose pages may play the previews; "*" allows every page. */
export async function openIngest(config: ListenerConfig, flvOrigin: string): Promise<OpenedIngest> {
  const { rtmpListenHost: host, rtmpListenPort: port, flvPort } = config;
  // If the check listened on all addresses of the PC, Windows' firewall would ask the user for permission.
  const taken = await probeRtmpPort(port, host);
  if (taken) {
    const lastError =
      taken.code === 'EADDRINUSE'
        ? `RTMP port ${port} is in use. Close any other instance of Vesk.Stream or whatever is holding the port, then click Retry.`
        : `Could not bind RTMP port ${port}: ${taken.message}`;
    return { ok: false, ...taken, lastError };
  }

  const isFlvServed = await isFlvPortFree(flvPort);
  const server = new RtmpServer({
    host,
    // The app itself always sends to 127.0.0.1, even if `host` is another address, for example for OBS on another PC.
    secondHost: COVERING_OWN.includes(host) ? undefined : OWN_HOST,
    port,
    ...(isFlvServed && { httpFlv: { port: flvPort, allowOrigin: flvOrigin } }),
  });
  try {
    await server.listen();
    return { ok: true, server, isFlvServed };
  } catch (error) {
    const message = errorText(error);
    return { ok: false, message, lastError: `Could not bind ${host}:${port} — ${message}` };
  }
}

async function isFlvPortFree(port: number): Promise<boolean> {
  if (!isCount(port)) return false;
  const taken = await probeRtmpPort(port, OWN_HOST);
  if (taken) {
    console.log(
      `[streaming] HTTP-FLV preview port ${port} unavailable (${taken.code ?? taken.message}) — running rtmp-only, preview falls back to frames`,
    );
  }
  return !taken;
}
