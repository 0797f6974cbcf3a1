import { setTimeout as sleep } from 'node:timers/promises';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { startService, type Service } from '../../dev/service/service.ts';
import { startSink, type Sink } from '../../dev/sinks/sink.ts';
import { startApp, type App } from '../support/app.ts';
import { eventually } from '../support/eventually.ts';
import { platformsAt } from '../support/platforms.ts';
import { signIn } from '../support/sign-in.ts';
import { publishTestPicture, type TestPictureOptions } from '../support/test-picture.ts';

let service: Service;
let sinks: [Sink, Sink, Sink, Sink];
let app: App;
beforeEach(async () => {
  service = await startService();
  sinks = await Promise.all([startSink(), startSink(), startSink(), startSink()]);
  onTestFinished(async () => {
    await Promise.all([service.close(), ...sinks.map((sink) => sink.kill())]);
  });
  service.state.destinations = platformsAt(sinks);
  app = await startApp({ service, args: ['--hidden'] });
  await eventually(async () => expect(await app.ask('document.body.innerText')).toMatch(/Ready/));
});

const notices = () => app.run(({ desk }) => desk.notifications.map(({ title, body }) => `${title}: ${body}`));

function startObs(options: TestPictureOptions) {
  const obs = publishTestPicture(app.ingestUrl, options);
  onTestFinished(() => obs.stop());
  return obs;
}

test('a streamer hears once of each platform that gets nothing, and of nothing else while viewers see OBS or soon will', async () => {
  const [refusing, stalled, , working] = sinks;
  refusing.setMood('refusing', 8000);
  stalled.setMood('stalled');
  service.troubles.set('/api/streaming/destinations/3/key', { status: 503 });
  // With automatic key frames, the platforms wait for the first picture for twice this time.
  const picture = { keyframeSec: 10, kbps: 4000 };
  const obs = startObs(picture);
  const expected = [1, 2, 3].map((id) => expect.stringContaining(`Nobody sees you on Platform ${id}: Platform ${id} `));
  await eventually(async () => expect((await notices()).toSorted()).toEqual(expected));

  const [, pid] = /media process started pid=(\d+)/.exec(app.log()) ?? [];
  process.kill(Number(pid), 'SIGKILL');
  // OBS connects again as soon as it can.
  await obs.stop();
  await eventually(
    async () => ((await app.ask('zorv.streaming.snapshot()')) as { state: string }).state === 'listening',
  );
  startObs(picture);
  await eventually(() => working.streams.length === 2 && working.isReceiving);
  // For some seconds, each platform seems to take the broadcast.
  await sleep(40_000);
  expect((await notices()).toSorted()).toEqual(expected);
});

test.each([
  { happens: 'crashes', signal: 'SIGKILL', delaySec: 0, news: /Your picture is gone: .* press Stop\.$/ },
  { happens: 'hangs', signal: 'SIGSTOP', delaySec: 0, news: /Your picture is gone: .* press Stop\.$/ },
  { happens: 'crashes behind a delay', signal: 'SIGKILL', delaySec: 25, news: /only a card in 0:1\d\.$/ },
] as const)('when OBS $happens, the streamer hears that the picture is gone', async ({ signal, delaySec, news }) => {
  await app.ask(`zorv.delay.set(${delaySec})`);
  const obs = startObs({});
  onTestFinished(() => void obs.process.kill('SIGCONT'));
  await eventually(() => sinks.every(({ isReceiving }) => isReceiving));
  const phase = delaySec > 0 ? 'live' : 'off';
  await eventually(async () => expect(await app.ask('zorv.delay.state()')).toMatchObject({ phase }));
  obs.process.kill(signal);
  await eventually(async () => expect(await notices()).toEqual([expect.stringMatching(news)]));
});

test.each([
  ['another account signs in', async () => signIn(app, service.addAccount('b')), false],
  ['the sign-in runs out', () => void (service.state.signInRequired = true), true],
])(
  'if %s during a broadcast, the app names its platforms only to the account that has begun it',
  async (_, happen, isNamed) => {
    const [refusing, , , working] = sinks;
    refusing.setMood('refusing');
    startObs({});
    await eventually(() => working.isReceiving);
    await happen();
    await app.ask('window.told = []; zorv.streaming.onStatus((status) => told.push(status)); 0');
    await sleep(20_000);
    await app.ask('zorv.golive.stop()');
    await eventually(() => working.latest?.end);
    await sleep(2000);
    const told = JSON.stringify([await notices(), await app.ask('told'), await app.ask('zorv.streaming.snapshot()')]);
    expect(told).toContain('user_stop');
    const names = told.match(/(sees you on )?Platform \d/g) ?? [];
    expect(names).toEqual(isNamed ? expect.arrayContaining(['sees you on Platform 1', 'Platform 4']) : []);
  },
);
