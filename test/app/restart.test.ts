import { expect, onTestFinished, test } from 'vitest';
import { sleep } from '#platform/os/sleep.ts';
import { startService } from '../../dev/service/service.ts';
import { startSink } from '../../dev/sinks/sink.ts';
import { startApp, type App } from '../support/app.ts';
import { eventually } from '../support/eventually.ts';
import { platformsAt } from '../support/platforms.ts';
import { publishTestPicture } from '../support/test-picture.ts';

test('after the restart nothing goes on air before Go Live, and the app tells the streamer why', async () => {
  const [service, sink] = await Promise.all([startService(), startSink()]);
  onTestFinished(() => service.close());
  onTestFinished(() => sink.kill());
  service.state.destinations = platformsAt([sink]);
  const publish = async (app: App) => {
    await eventually(async () => expect(await app.ask('document.body.innerText')).toMatch(/Ready/));
    const picture = publishTestPicture(app.ingestUrl);
    onTestFinished(() => picture.stop());
  };

  const before = await startApp({ service, args: ['--hidden'] });
  await publish(before);
  await eventually(() => sink.isReceiving);
  await before.ask('zorv.golive.stop()');
  await eventually(() => !sink.isReceiving);
  await before.quit();

  const after = await startApp({ service, args: ['--hidden'], folder: before.folder, rtmpPort: before.rtmpPort });
  await publish(after);
  await eventually(async () => expect(await after.ask('document.body.innerText')).toMatch(/Press Go Live/));
  const notices = () => after.run(({ desk }) => desk.notifications.map(({ title }) => title));
  await eventually(async () => expect(await notices()).toEqual(['Vesk.Stream — Nobody sees you']));
  await sleep(3000);
  expect(sink.streams).toHaveLength(1);
  await after.ask('zorv.golive.start()');
  await eventually(() => sink.isReceiving);
  expect(sink.streams).toHaveLength(2);
});
