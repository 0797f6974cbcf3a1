/*
 * Checks how a page of the app shows the program: as video, or as single pictures when the port
 * for the video is taken. Each test starts an app on a fresh service, waits for the page and only
 * then publishes a picture. What the page shows is read by running expressions in it with
 * `app.ask`.
 */
import { createServer } from 'node:net';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { startService, type Service } from '../../dev/service/service.ts';
import { startSink } from '../../dev/sinks/sink.ts';
import { startApp, type App } from '../support/app.ts';
import { eventually } from '../support/eventually.ts';
import { platformsAt } from '../support/platforms.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';
import { publishTestPicture } from '../support/test-picture.ts';

const KEY_FRAME_EVERY_MS = 1000;

let service: Service;
beforeEach(async () => {
  // Several running apps would overwrite each other's latest frame, because they all use the same file name.
  vi.stubEnv('TMPDIR', temporaryFolder());
  // The service starts after the change of TMPDIR, and so does the app in each test.
  service = await startService();
  service.state.isPreviewShown = true;
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await service.close();
  });
});

async function openPage(app: App): Promise<void> {
  await eventually(async () => expect(await app.ask(`document.querySelector('#state')?.hidden`)).toBe(false));
}

function publish(app: App): void {
  const picture = publishTestPicture(app.ingestUrl);
  onTestFinished(() => picture.stop());
}

test('a page plays the program at most 2 s after the next key frame', async () => {
  const app = await startApp({ service });
  await openPage(app);
  // The listeners have to be in place before the picture is published. `??=` keeps the first time
  // of each event, so a later restart of the player can't change the result.
  await app.ask(`window.times = {};
    for (const event of ['loadstart', 'playing'])
      document.querySelector('video').addEventListener(event, () => (times[event] ??= performance.now()));`);
  publish(app);
  const waited = await eventually(async () => {
    const ms = await app.ask('times.playing - times.loadstart');
    // Until both events have happened, the difference is NaN, which is of type number too. `&& ms`
    // turns it into a falsy result, so the waiting goes on.
    return typeof ms === 'number' && ms;
  });
  // The page may have to wait up to 1000 ms for a key frame, which with the 2000 ms allowed gives
  // a limit of 3000 ms.
  expect(waited).toBeLessThan(KEY_FRAME_EVERY_MS + 2000);
  const position = `(({ currentTime, videoWidth, hidden }) => [currentTime > 1, videoWidth, hidden])(document.querySelector('video'))`;
  await eventually(async () => expect(await app.ask(position)).toEqual([true, 320, false]));
});

test('a page shows single pictures of the program if another program uses the port for the video', async () => {
  const sink = await startSink();
  onTestFinished(() => sink.kill());
  service.state.destinations = platformsAt([sink]);
  const app = await startApp({ service });
  // `startApp` has to come first, because it tells which port the app uses for the video.
  const other = createServer().listen(app.flvPort, '127.0.0.1');
  onTestFinished(() => void other.close());
  await openPage(app);
  publish(app);

  const frame = `(({ hidden, naturalWidth, src }) => [hidden, naturalWidth, src.length])(document.querySelector('img'))`;
  await eventually(async () => expect(await app.ask(frame)).toEqual([false, 480, expect.any(Number)]));
  const first = await app.ask(frame);
  // A new picture shows itself by another length of `src`, so this proves that the pictures go on
  // and don't stop at the first.
  await eventually(async () => expect(await app.ask(frame)).not.toEqual(first));
  expect(await app.ask(`document.querySelector('video').hidden`)).toBe(true);
});
