import { expect, onTestFinished, test } from 'vitest';
import { startService } from '../../dev/service/service.ts';
import { startSink } from '../../dev/sinks/sink.ts';
import { startApp } from '../support/app.ts';
import { eventually } from '../support/eventually.ts';
import { publishTestPicture } from '../support/test-picture.ts';

test('the streamer can watch, stop and restart the broadcast on the page', async () => {
  const [service, sink] = await Promise.all([startService(), startSink()]);
  onTestFinished(() => service.close());
  onTestFinished(() => sink.kill());
  const key = { serverUrl: `rtmp://127.0.0.1:${sink.port}/live`, streamKey: 'live_secret_4711' };
  service.state.destinations = [{ id: 1, platform: 'twitch', label: 'Twitch', isEnabled: true, key }];
  const app = await startApp({ service, args: ['--hidden'] });
  const pageSays = (text: RegExp) =>
    eventually(async () => expect(await app.ask('document.body.innerText')).toMatch(text));
  const pressButton = () => app.ask('broadcast.click()');

  await eventually(async () => expect(await app.ask('document.body.innerText')).toMatch(/Ready\s+Go Live/));
  // No source sends a picture yet, so the app must refuse.
  await pressButton();
  await pageSays(/Ready\s+Go Live\s+(no scenes|the studio is not installed)/);
  const picture = publishTestPicture(app.ingestUrl);
  onTestFinished(() => picture.stop());
  // The page still shows why the app has refused. Only another press of the button removes the message.
  await pageSays(/Live\s+Stop\s+(no scenes|the studio is not installed)[^]*Twitch\s+\d\.\d Mbit\/s\s+Receiving/);
  await pageSays(/You are live/);

  await sink.kill();
  await pageSays(/Twitch\s+rtmp:.*Connection refused/);
  await sink.restart();
  await pageSays(/Twitch\s+\d\.\d Mbit\/s\s+Receiving/);

  await pressButton();
  await pageSays(/Ready\s+Go Live[^]*You stopped the broadcast[^]*Twitch\s+Idle/);
  await eventually(() => expect(sink.streams.map(({ end }) => end?.how)).toEqual(['dropped', 'unpublished']));

  await pressButton();
  await pageSays(/Live\s+Stop(?!\s+(no scenes|the studio))[^]*Twitch\s+\d\.\d Mbit\/s\s+Receiving/);
  await eventually(() =>
    expect(sink.streams.map(({ end }) => end?.how)).toEqual(['dropped', 'unpublished', undefined]),
  );
  expect(await app.ask('document.documentElement.outerHTML')).not.toContain(key.streamKey);
});
