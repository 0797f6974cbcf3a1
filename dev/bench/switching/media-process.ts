/** Starts the app's media process for a benchmark, with a port of its own and without platforms to send to. */
import { fileURLToPath } from 'node:url';
import { ownPublisherEnv } from '#platform/rtmp/index.ts';
import { startUtilityProcess } from '#platform/shell/chromium/utility-process.ts';
import { createStreamingProxy } from '../../../desktop/main/media-link/streaming-proxy.ts';
import { freePort } from '../../../test/support/free-port.ts';

export interface MediaProcess {
  readonly pid: number;
  readonly port: number;
  stop(): void;
}

const nobody = (): null => null;
const nothing = (): void => {};

export async function startMediaProcess(): Promise<MediaProcess> {
  const port = await freePort();
  const child = startUtilityProcess({
    module: fileURLToPath(new URL('media-process.js', import.meta.url)),
    name: 'bench',
    env: { ...process.env, ...ownPublisherEnv, RERUDUDI_RTMP_PORT: String(port), RERUDUDI_FLV_PORT: '0' },
  });
  process.on('exit', child.kill);
  child.stdout.resume();
  child.stderr.pipe(process.stderr);
  const streaming = createStreamingProxy({
    fetchKeys: nobody,
    lastKeys: nobody,
    cloudPickServer: nobody,
    cloudProbe: () => false,
    cloudFetchSummary: nobody,
    irlGuard: () => true,
    onStudioEnd: nothing,
    onStudioBothDark: nothing,
    onStudioActiveSource: nothing,
  });
  streaming.attach(child.port);
  child.onStart(child.handOverPort);
  // The card would play after each measurement and distort the next one.
  streaming.setReconnectCardConfig(false);
  const started = await streaming.start();
  const pid = child.pid();
  if (!started.ok || pid === undefined) throw new Error('the media process did not start');
  return { pid, port, stop: child.kill };
}
