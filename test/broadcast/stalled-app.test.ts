import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { startService } from '../../dev/service/service.ts';
import { startSink } from '../../dev/sinks/sink.ts';
import { startObs } from '../obs/obs-process.ts';
import { frameAt } from '../studio/colours.ts';
import { startApp } from '../support/app.ts';
import { eventually } from '../support/eventually.ts';
import { freeze } from '../support/freeze.ts';
import { platformsAt, STREAM_KEY } from '../support/platforms.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';
import { publishTestPicture } from '../support/test-picture.ts';

test("viewers see no gap while the app's main process hangs", async () => {
  const [service, sink] = [await startService(), await startSink()];
  service.state.relayStatus = { enabled: true };
  service.state.destinations = platformsAt([sink]);
  onTestFinished(async () => {
    await Promise.all([service.close(), sink.kill()]);
  });
  const app = await startApp({ service });
  await eventually(() => service.requests.some(({ path }) => path === '/api/streaming/relay/status'));

  const picture = publishTestPicture(app.ingestUrl);
  const stream = await eventually(() => sink.streams.find(({ keyFrames }) => keyFrames > 1) ?? false);
  const before = stream.video.messages;
  app.process.kill('SIGSTOP');
  await eventually(() => stream.video.messages > before + 5 * 30);
  app.process.kill('SIGCONT');
  expect(stream.longestSilenceMs).toBeLessThan(500);
  await picture.stop();
  await eventually(() => stream.end !== undefined);
  expect(app.log()).toContain('[main] environment: Custom');
  expect(app.log()).not.toContain(STREAM_KEY);
});

test('after the PC has slept, viewers see OBS as it is now', async () => {
  const [service, sink] = [await startService(), await startSink()];
  service.state.destinations = platformsAt([sink]);
  onTestFinished(async () => {
    await Promise.all([service.close(), sink.kill()]);
  });
  const app = await startApp({ service, args: ['--hidden'] });
  await eventually(async () => expect(await app.ask('document.body.innerText')).toMatch(/Ready/));
  const server = app.ingestUrl.replace(/\/[^/]*$/, '');
  const obs = await startObs({ base: temporaryFolder(), stream: { server, key: 'rerududi' } });
  onTestFinished(() => obs.kill());
  const { currentProgramSceneName: sceneName } = await obs.request('GetCurrentProgramScene');
  const input = { inputName: 'Colour', inputSettings: { color: 0xff00ffff, width: 1920, height: 1080 } };
  await obs.request('CreateInput', { sceneName, inputKind: 'color_source_v3', ...input });
  await obs.request('StartStream');
  await eventually(() => sink.isReceiving);
  const shows = async (colour: string) => expect((await frameAt(sink))?.at(0.5, 0.5)).toBe(colour);
  await eventually(() => shows('yellow'));

  const pids = [app.process.pid ?? 0, obs.pid, ...app.processes().map((line) => Number.parseInt(line, 10))];
  await Promise.all(pids.map(freeze));
  await sleep(31_000);
  for (const pid of pids) process.kill(pid, 'SIGCONT');
  await obs.request('SetInputSettings', { inputName: 'Colour', inputSettings: { color: 0xffff00ff } });
  await eventually(() => shows('magenta'), { timeoutMs: 12_000 });
});
