import { createServer } from 'node:net';
import { once } from 'node:events';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { startService, type Service } from '../../dev/service/service.ts';
import { startSink, type Sink } from '../../dev/sinks/sink.ts';
import { startApp, type App } from '../support/app.ts';
import { eventually } from '../support/eventually.ts';
import { platformsAt } from '../support/platforms.ts';
import { publishTestPicture } from '../support/test-picture.ts';

let service: Service;
let sinks: Sink[];
let app: App;

beforeEach(async () => {
  service = await startService();
  sinks = [await startSink(), await startSink()];
  service.state.destinations = platformsAt(sinks);
  onTestFinished(async () => {
    await Promise.all([service.close(), ...sinks.map((sink) => sink.kill())]);
  });
  app = await startApp({ service });
  await eventually(() => service.requests.some(({ path }) => path === '/api/streaming/relay/status'));
  const picture = publishTestPicture(app.ingestUrl);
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

test("the app quits within 6 s even if an ffmpeg is frozen and the service doesn't answer", async () => {
  service.troubles.set('*', { isSilent: true });
  const start = performance.now();
  await app.quit();
  expect(performance.now() - start).toBeLessThan(6000);
  expect(app.processes()).toEqual([]);
  expect(app.log()).not.toContain('[uncaughtException]');
  await Promise.all([expectFree(app.rtmpPort), expectFree(app.flvPort)]);
  expect(service.requests.filter(({ path }) => path === '/api/streaming/relay/stop')).toHaveLength(1);
});

test('when the app is killed, no process stays behind and the platforms get an orderly end of the stream', async () => {
  app.process.kill('SIGKILL');
  await eventually(() => expect(app.processes()).toEqual([]));
  expect(sinks[0]?.streams[0]?.end?.how).toBe('unpublished');
  await Promise.all([expectFree(app.rtmpPort), expectFree(app.flvPort)]);
});
