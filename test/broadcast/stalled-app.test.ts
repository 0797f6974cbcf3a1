/** The whole app, whose window side stops dead for five seconds while it broadcasts. */
import { spawn } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { startService } from '../../dev/service/service.ts';
import { startSink } from '../../dev/sinks/sink.ts';
import { endProcess } from '../support/end-process.ts';
import { eventually } from '../support/eventually.ts';
import { freePort } from '../support/free-port.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';
import { publishTestPicture } from '../support/test-picture.ts';

const STREAM_KEY = 'live_secret_0815';

test('viewers see no gap while the main process hangs', async () => {
  const folder = temporaryFolder();
  const [service, sink, rtmpPort] = [await startService(), await startSink(), await freePort()];
  service.state.relayStatus = { enabled: true };
  service.state.destinations = [
    {
      id: 1,
      platform: 'twitch',
      label: 'Twitch',
      isEnabled: true,
      key: { serverUrl: `rtmp://127.0.0.1:${sink.port}/app`, streamKey: STREAM_KEY },
    },
  ];
  const app = spawn(process.execPath, [fileURLToPath(new URL('../../dist/main.js', import.meta.url))], {
    env: {
      ...process.env,
      APPDATA: folder,
      RERUDUDI_API_BASE_URL: service.url,
      RERUDUDI_RTMP_PORT: String(rtmpPort),
      RERUDUDI_FLV_PORT: String(await freePort()),
    },
    stdio: 'ignore',
  });
  onTestFinished(async () => {
    app.kill('SIGCONT');
    await endProcess(app, 'SIGTERM');
    await Promise.all([service.close(), sink.kill()]);
  });
  const log = () => readFileSync(join(folder, 'VeskStream.log'), 'utf8');
  await eventually(() => service.requests.some(({ path }) => path === '/api/streaming/relay/status'));

  const picture = publishTestPicture(`rtmp://127.0.0.1:${rtmpPort}/live/rerududi`, { size: '640x360' });
  const stream = await eventually(() => ((sink.streams[0]?.keyFrames ?? 0) > 1 ? sink.streams[0] : false));
  const before = stream?.video.messages ?? 0;
  app.kill('SIGSTOP');
  await new Promise((resolve) => setTimeout(resolve, 5000));
  app.kill('SIGCONT');
  expect(stream?.video.messages).toBeGreaterThan(before + 4.5 * 30);
  expect(stream?.longestSilenceMs).toBeLessThan(500);
  await picture.stop();
  await eventually(() => stream?.end !== undefined);
  expect(log()).toContain('[main] environment: Custom');
  expect(log()).not.toContain(STREAM_KEY);
});
