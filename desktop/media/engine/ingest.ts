/** Opens the local ingest: the RTMP listener and, when its port is free, the HTTP-FLV previews. */
import type { Config } from '#platform/os/config.ts';
import { probeRtmpPort } from '#platform/os/probe-port.ts';
import { RtmpServer } from '#platform/rtmp/index.ts';
import { errorText } from '#shared/error-text.ts';
import { isCount } from '#shared/outside-data.ts';

export type ListenerConfig = Pick<
  Config,
  'rtmpListenHost' | 'rtmpListenPort' | 'rtmpAppPath' | 'rtmpStreamKey' | 'flvPort'
>;

export type OpenedIngest =
  | { ok: true; server: RtmpServer; isFlvServed: boolean }
  | { ok: false; code?: string; message: string; lastError: string };

/** `flvOrigin` is the web origin whose pages may read the previews; "*" lets in every page. */
export async function openIngest(config: ListenerConfig, flvOrigin: string): Promise<OpenedIngest> {
  const { rtmpListenHost: host, rtmpListenPort: port, flvPort } = config;
  // Probes this one address, since Windows' firewall asks about a program that listens on all addresses.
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
  const taken = await probeRtmpPort(port, '127.0.0.1');
  if (taken) {
    console.log(
      `[streaming] HTTP-FLV preview port ${port} unavailable (${taken.code ?? taken.message}) — running rtmp-only, preview falls back to frames`,
    );
  }
  return !taken;
}
