/** The app quits or is killed while it broadcasts, and leaves no process behind. */
import { createServer } from 'node:net';
import { once } from 'node:events';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { startService, type Service } from '../../dev/service/service.ts';
import { startSink, type Sink } from '../../dev/sinks/sink.ts';
import { START, startApp, type App } from '../support/app.ts';
import { eventually } from '../support/eventually.ts';
import { platformsAt } from '../support/platforms.ts';
import { publishTestPicture } from '../support/test-picture.ts';

let service: Service;
let sinks: Sink[];
let app: App;

/** The app is on air at two platforms, and the ffmpeg that sends to one of them is frozen. */
beforeEach(async () => {
  service = await startService();
  sinks = [await startSink(), await startSink()];
  service.state.destinations = platformsAt(sinks);
  onTestFinished(async () => {
    await Promise.all([service.close(), ...sinks.map((sink) => sink.kill())]);
  });
  app = await startApp({ service });
  await eventually(() => service.requests.some(({ path }) => path === '/api/streaming/relay/status'), START);
  const picture = publishTestPicture(app.ingestUrl, { size: '640x360' });
  onTestFinished(() => picture.stop());
  await eventually(() => sinks.every(({ streams }) => streams[0]?.keyFrames));
  const [frozen] = app.processes().filter((line) => line.includes(`127.0.0.1:${sinks[1]?.port}`));
  process.kill(Number(frozen?.split(' ')[0]), 'SIGSTOP');
});

async function expectFree(port: number): Promise<void> {
  const server = createServer().listen(port, '127.0.0.1');
  await once(server, 'listening');
  server.close();
}

test('a frozen ffmpeg and a silent service hold the quit up for less than 6 s', async () => {
  service.troubles.set('*', { isSilent: true });
  const start = performance.now();
  await app.quit();
  expect(performance.now() - start).toBeLessThan(6000);
  expect(app.processes()).toEqual([]);
  expect(app.log()).not.toContain('[uncaughtException]');
  await Promise.all([expectFree(app.rtmpPort), expectFree(app.flvPort)]);
  expect(service.requests.filter(({ path }) => path === '/api/streaming/relay/stop')).toHaveLength(1);
});

test('an app that is killed leaves nothing running, and its platforms see an orderly end', async () => {
  app.process.kill('SIGKILL');
  await eventually(() => expect(app.processes()).toEqual([]));
  expect(sinks[0]?.streams[0]?.end?.how).toBe('unpublished');
  await Promise.all([expectFree(app.rtmpPort), expectFree(app.flvPort)]);
});
