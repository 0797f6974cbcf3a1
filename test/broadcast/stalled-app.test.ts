import { expect, onTestFinished, test } from 'vitest';
import { startService } from '../../dev/service/service.ts';
import { startSink } from '../../dev/sinks/sink.ts';
import { startApp } from '../support/app.ts';
import { eventually } from '../support/eventually.ts';
import { platformsAt, STREAM_KEY } from '../support/platforms.ts';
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
