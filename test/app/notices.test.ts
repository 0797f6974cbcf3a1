import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { startService } from '../../dev/service/service.ts';
import { startSink } from '../../dev/sinks/sink.ts';
import { START, startApp } from '../support/app.ts';
import { eventually } from '../support/eventually.ts';
import { platformsAt } from '../support/platforms.ts';
import { publishTestPicture } from '../support/test-picture.ts';

test('a streamer hears of the one platform that refuses the key, and of nothing else while viewers see OBS or soon will', async () => {
  const [service, refusing, sink] = await Promise.all([startService(), startSink(), startSink()]);
  onTestFinished(async () => {
    await Promise.all([service.close(), refusing.kill(), sink.kill()]);
  });
  refusing.setMood('refusing');
  service.state.destinations = platformsAt([refusing, sink]);
  const app = await startApp({ service, args: ['--hidden'] });
  await eventually(async () => expect(await app.ask('document.body.innerText')).toMatch(/Ready/), START);
  // With automatic key frames, the platforms wait for the first picture for twice this time.
  const picture = publishTestPicture(app.ingestUrl, { keyframeSec: 10 });
  onTestFinished(() => picture.stop());
  const notices = () => app.run(({ desk }) => desk.notifications.map(({ title }) => title));
  await eventually(async () => expect(await notices()).not.toEqual([]), { timeoutMs: 90_000 });
  await sleep(5000);
  expect(await notices()).toEqual(['Vesk.Stream — Nobody sees you on Platform 1']);
  expect(sink.isReceiving).toBe(true);
});
