import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { call } from '../../desktop/main/managed-obs/connection/requests.ts';
import { createStreamerAccess } from '../../desktop/main/managed-obs/index.ts';
import { startSink } from '../../dev/sinks/sink.ts';
import { eventually } from '../support/eventually.ts';
import { camera, sceneOf } from './scenes.ts';
import { prepareStudio, scenesWorld, STUDIO_KEY, type StudioBench } from './start-studio.ts';

for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockReturnValue();

const VIDEO = { width: 854, height: 480, fps: 30 };

const openAccess = (bench: StudioBench, publishUrl: string, pushToPages: (event: string) => void = () => undefined) =>
  createStreamerAccess({
    ...scenesWorld(bench),
    publishUrl,
    pushToPages,
    showsObsWindow: false,
    isOnAir: () => false,
    onMainWindowFocus: () => undefined,
    onObsWindow: async () => undefined,
  });

test('if the streamer makes the hidden OBS stream to another server, it streams to the app again within 8 s', async () => {
  const bench = await prepareStudio();
  bench.service.state.scenes = [sceneOf(1, [camera()])];
  const [ingest, elsewhere] = [await startSink(), await startSink()];
  onTestFinished(() => Promise.all([ingest.kill(), elsewhere.kill()]).then(() => undefined));
  const publishUrl = `rtmp://127.0.0.1:${ingest.port}/irl/A`;
  const handle = await bench.start({ publishUrl });
  const pushed: string[] = [];
  const access = openAccess(bench, publishUrl, (event) => pushed.push(event));
  access.began({ handle, video: VIDEO });

  const ask = (type: string, data = {}) => call(handle.ws, type, data);
  await ask('StopStream');
  await eventually(async () => expect(await ask('GetStreamStatus')).toMatchObject({ outputActive: false }));
  const streamServiceSettings = { server: `rtmp://127.0.0.1:${elsewhere.port}/live/token-1`, key: 'platform-key' };
  await ask('SetStreamServiceSettings', { streamServiceType: 'rtmp_custom', streamServiceSettings });
  await ask('StartStream');
  const changedAt = performance.now();
  await eventually(() => expect(elsewhere.latest?.keyFrames).toBeGreaterThan(0));
  expect(JSON.stringify(await access.handlers['obs.getSettings']())).not.toMatch(/platform-key|token-1/);

  await eventually(() => expect(ingest.streams[1]?.keyFrames).toBeGreaterThan(0));
  const backAfterMs = performance.now() - changedAt;
  expect(backAfterMs).toBeLessThan(8000);
  await new Promise((resolve) => setTimeout(resolve, 5500));
  expect(ingest.streams).toHaveLength(2);
  expect(pushed.filter((event) => event === 'studio:managed-notice')).toHaveLength(1);

  const { handlers } = access;
  expect(await handlers['studio.virtualCam']({ active: true })).toMatchObject({ ok: true, running: true });
  expect(await ask('GetVirtualCamStatus')).toMatchObject({ outputActive: true });
  access.ending();
  await eventually(async () => expect(await ask('GetVirtualCamStatus')).toMatchObject({ outputActive: false }));
  await handle.stop();
  access.ended();
});

test('the log of OBS contains no key while the streamer can open the menu that publishes the log', async () => {
  const bench = await prepareStudio();
  const { deviceId: _deviceId, ...feed } = camera();
  bench.service.state.scenes = [sceneOf(1, [{ ...feed, type: 'studio-input' }])];
  const ingest = await startSink();
  onTestFinished(() => ingest.kill());
  const publishUrl = `rtmp://127.0.0.1:${ingest.port}/irl/A`;
  const handle = await bench.start({ publishUrl });
  const access = openAccess(bench, publishUrl);
  access.began({ handle, video: VIDEO });

  const logs = join(bench.world.install.baseDir, 'config/obs-studio/logs');
  const log = () => readFileSync(join(logs, readdirSync(logs)[0] ?? ''), 'utf8');
  const feedIn = (text: string) => text.match(/input: +rtmp:.*/g) ?? [];
  const before = log();
  expect(before).toContain(STUDIO_KEY);
  expect(await access.handlers['studio.openAdvanced']()).toEqual({ ok: true });
  const masked = before.replaceAll(STUDIO_KEY, '*'.repeat(STUDIO_KEY.length));
  expect(log().slice(0, before.length)).toBe(masked);

  const inputSettings = { reconnect_delay_sec: 7 };
  await call(handle.ws, 'SetInputSettings', { inputName: 'studio-cam', inputSettings });
  await eventually(() => expect(feedIn(log()).length).toBeGreaterThan(feedIn(before).length));
  await eventually(() => expect(log()).not.toContain(STUDIO_KEY), { timeoutMs: 1000 });
  expect(log().slice(0, before.length)).toBe(masked);
  access.ending();
  await handle.stop();
});
