/** How a broadcast goes on when the service is slow, silent or can't be reached. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '#platform/os/sleep.ts';
import type { OwnerPresence } from '#protocol/engine-methods.ts';
import type { DestinationAnswer } from '#shared/streaming/destination.ts';
import type { CloudRelay } from '../engine/parts.ts';
import { createBroadcastOnPaper } from '../engine/testing/broadcast-on-paper.ts';
import { withoutFeatures } from '../engine/testing/without-features.ts';

/** How long the app may take until it serves what the streamer has changed during a broadcast. */
const LOOK_MS = 13_000;

const keyOf = (id: string) => ({ serverUrl: `rtmp://${id}.example/app`, streamKey: 'k' });
const listOf = (...ids: string[]) => ids.map((id) => ({ id, platform: id, isEnabled: true }));

function createBroadcast(relay: Partial<CloudRelay> = {}) {
  const service = {
    answers: {
      __list__: listOf('twitch', 'kick'),
      twitch: keyOf('twitch'),
      kick: keyOf('kick'),
    } as Record<string, DestinationAnswer | undefined>,
    answersAfterMs: 0,
    owner: 'signed in' as OwnerPresence,
  };
  const parts = withoutFeatures();
  const { broadcast, running } = createBroadcastOnPaper({
    parts: { ...parts, relay: Object.assign(parts.relay, relay) },
    mode: () => null,
    async fetchKeys(id) {
      await sleep(service.answersAfterMs);
      return service.answers[id];
    },
    emitStatus: () => undefined,
    endsAfterMs: () => 500,
    ownerPresence: () => service.owner,
  });
  const begin = async () => {
    broadcast.publishEnded('obs');
    await vi.advanceTimersByTimeAsync(1000);
    broadcast.publishBegan('obs', '/live/rerududi');
  };
  const receivers = () => [...running].filter(({ isTold }) => !isTold).map(({ output }) => new URL(output).hostname);
  return { broadcast, service, running, begin, receivers };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  ['fails', 0, 10],
  ['does not answer', 30_000, 2010],
])('a known destination goes on air even if the service %s', async (_, answersAfterMs, waitMs) => {
  const { service, begin, receivers } = createBroadcast();
  await begin();
  await vi.advanceTimersByTimeAsync(10);
  service.answers = {};
  service.answersAfterMs = answersAfterMs;
  await begin();
  expect(receivers()).toEqual([]);
  await vi.advanceTimersByTimeAsync(waitMs);
  expect(receivers()).toEqual(['twitch.example', 'kick.example']);
});

test.each<[string, Record<string, DestinationAnswer>, string[]]>([
  ['another key', { kick: keyOf('new-kick') }, ['twitch.example', 'new-kick.example']],
  ['one destination less', { __list__: listOf('twitch'), kick: null }, ['twitch.example']],
  [
    'another destination',
    { __list__: listOf('twitch', 'kick', 'youtube'), youtube: keyOf('youtube') },
    ['twitch.example', 'kick.example', 'youtube.example'],
  ],
  ['nothing new', {}, ['twitch.example', 'kick.example']],
  ['no list, as after a sign-out', { __list__: null }, ['twitch.example', 'kick.example']],
])('a late answer with %s counts at once, without a break for other destinations', async (_, news, expected) => {
  const { service, running, begin, receivers } = createBroadcast();
  await begin();
  await vi.advanceTimersByTimeAsync(10);
  service.answersAfterMs = 7000;
  await begin();
  Object.assign(service.answers, news);
  await vi.advanceTimersByTimeAsync(5000);
  const [twitch] = running;
  expect(receivers()).toEqual(['twitch.example', 'kick.example']);
  await vi.advanceTimersByTimeAsync(12_000);
  expect(receivers()).toEqual(expected);
  expect([...running][0]).toBe(twitch);
});

test('after a sign-out, a live broadcast keeps its known destinations, but a new broadcast waits for the next sign-in', async () => {
  const { broadcast, service, begin, receivers } = createBroadcast();
  await begin();
  await vi.advanceTimersByTimeAsync(10);
  Object.assign(service, { answers: {}, owner: 'still live' });
  await begin();
  await vi.advanceTimersByTimeAsync(10);
  expect(receivers()).toEqual(['twitch.example', 'kick.example']);
  service.owner = 'away';
  await begin();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(receivers()).toEqual([]);
  service.owner = 'signed in';
  broadcast.fanOut.retryNow();
  await vi.advanceTimersByTimeAsync(10);
  expect(receivers()).toEqual(['twitch.example', 'kick.example']);
});

test('a new broadcast waits only briefly for the service, however long the one before has waited', async () => {
  const { service, begin, receivers } = createBroadcast();
  const { answers } = service;
  service.answers = {};
  await begin();
  await vi.advanceTimersByTimeAsync(60_000);
  await begin();
  await vi.advanceTimersByTimeAsync(10);
  service.answers = answers;
  await vi.advanceTimersByTimeAsync(4000);
  expect(receivers()).toEqual(['twitch.example', 'kick.example']);
});

test.each([
  ['the service', () => ({})],
  ['every platform', (answers: object) => answers],
])('after %s was out of reach for minutes, a Go Live tries at once', async (_, answersMeanwhile) => {
  const { broadcast, service, running, begin, receivers } = createBroadcast();
  const { answers } = service;
  service.answers = answersMeanwhile(answers) as typeof answers;
  await begin();
  for (let minute = 0; minute < 10; minute += 1) {
    await vi.advanceTimersByTimeAsync(60_000);
    for (const ffmpeg of running) ffmpeg.end({ code: 1 });
  }
  expect(receivers()).toEqual([]);
  service.answers = answers;
  broadcast.orderGoLive(true);
  await vi.advanceTimersByTimeAsync(10);
  expect(receivers()).toEqual(['twitch.example', 'kick.example']);
});

test('a key that could not be read is asked for again, without a break for other destinations', async () => {
  const { broadcast, service, running, begin, receivers } = createBroadcast();
  delete service.answers.kick;
  await begin();
  await vi.advanceTimersByTimeAsync(4000);
  const [twitch] = running;
  expect(receivers()).toEqual(['twitch.example']);
  expect(broadcast.fanOut.skipped).toMatchObject([{ id: 'kick' }]);
  service.answers.kick = keyOf('kick');
  await vi.advanceTimersByTimeAsync(LOOK_MS);
  expect(receivers()).toEqual(['twitch.example', 'kick.example']);
  expect([...running][0]).toBe(twitch);
  expect(broadcast.fanOut.skipped).toEqual([]);
});

test.each([
  ['a refused key', keyOf('kick')],
  ['an address that no ffmpeg can use', { serverUrl: 'kick.example/app', streamKey: 'k' }],
])('%s is replaced once the streamer has corrected it, without a break for other destinations', async (_, wrong) => {
  const { service, running, begin, receivers } = createBroadcast();
  service.answers.kick = wrong;
  await begin();
  await vi.advanceTimersByTimeAsync(10);
  const [twitch, kick] = running;
  kick?.end({ code: 1 });
  service.answers.kick = keyOf('new-kick');
  await vi.advanceTimersByTimeAsync(LOOK_MS);
  expect(receivers()).toEqual(['twitch.example', 'new-kick.example']);
  expect([...running][0]).toBe(twitch);
});

test('a destination that takes the program is not interrupted by another key, even if the list changes', async () => {
  const { service, running, begin, receivers } = createBroadcast();
  await begin();
  await vi.advanceTimersByTimeAsync(10);
  for (const { say } of running) say('total_size=1000');
  service.answers.kick = keyOf('new-kick');
  service.answers.__list__ = listOf('kick');
  service.answers.twitch = null;
  await vi.advanceTimersByTimeAsync(2 * LOOK_MS);
  expect(receivers()).toEqual(['kick.example']);
});

test.each([
  ['beside another destination', ['twitch'], 0],
  ['as the only destination', [], 0],
  ['while the service is slow', ['twitch'], 4000],
])('a destination that has failed %s stays off air only while it is turned off', async (_, others, answersAfterMs) => {
  const { broadcast, service, running, begin, receivers } = createBroadcast();
  const onAir = (...ids: string[]) => ids.map((id) => `${id}.example`);
  const turnedOff = { id: 'kick', platform: 'kick', isEnabled: false };
  service.answers.__list__ = listOf(...others, 'kick');
  broadcast.orderGoLive(true);
  await begin();
  await vi.advanceTimersByTimeAsync(10);
  const before = [...running];
  service.answersAfterMs = answersAfterMs;
  service.answers.__list__ = [...listOf(...others), turnedOff];
  before.pop()?.end({ code: 1 });
  await vi.advanceTimersByTimeAsync(3500);
  for (const { output, say } of running) if (output.includes('kick')) say('total_size=1000');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(receivers()).toEqual(onAir(...others));
  service.answers.__list__ = listOf(...others, 'kick');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(receivers()).toEqual(onAir(...others, 'kick'));
  expect([...running]).toEqual([...before, expect.anything()]);
});

test.each<[string, Record<string, DestinationAnswer | undefined>, string[]]>([
  ['turned off', { __list__: [...listOf('twitch'), { id: 'kick', isEnabled: false }] }, ['twitch']],
  ['deleted', { __list__: listOf('twitch'), kick: null }, ['twitch']],
  ['missing in an incomplete list', { __list__: listOf('twitch') }, ['twitch', 'kick']],
  ['missing in an empty list', { __list__: [] }, ['twitch', 'kick']],
  [
    'in a list that the service refuses, with all keys',
    { __list__: null, twitch: null, kick: null },
    ['twitch', 'kick'],
  ],
  ['in a list that can not be read', { __list__: undefined }, ['twitch', 'kick']],
  ['turned on, but its key is refused', { kick: null }, ['twitch', 'kick']],
])(
  'during a broadcast, only a destination that is off or deleted goes off air until it is back: one is %s',
  async (_, news, expected) => {
    const { service, running, begin, receivers } = createBroadcast();
    const { answers } = service;
    await begin();
    await vi.advanceTimersByTimeAsync(10);
    const [twitch, kick] = running;
    service.answers = { ...answers, ...news };
    await vi.advanceTimersByTimeAsync(5 * LOOK_MS);
    expect(receivers()).toEqual(expected.map((id) => `${id}.example`));
    service.answers = answers;
    await vi.advanceTimersByTimeAsync(LOOK_MS);
    expect(receivers()).toEqual(['twitch.example', 'kick.example']);
    expect([...running][0]).toBe(twitch);
    expect(running.has(kick!)).toBe(expected.includes('kick'));
  },
);

test.each([
  ['is refused', null],
  ['can not be read', undefined],
])('the only platform on air can be turned off and on although the key of the other %s', async (_, noKey) => {
  const { service, begin, receivers } = createBroadcast();
  service.answers.kick = noKey;
  await begin();
  await vi.advanceTimersByTimeAsync(10);
  expect(receivers()).toEqual(['twitch.example']);
  service.answers.__list__ = [{ id: 'twitch', isEnabled: false }, ...listOf('kick')];
  await vi.advanceTimersByTimeAsync(LOOK_MS);
  expect(receivers()).toEqual([]);
  service.answers.__list__ = listOf('twitch', 'kick');
  await vi.advanceTimersByTimeAsync(LOOK_MS);
  expect(receivers()).toEqual(['twitch.example']);
});

test.each([
  ['answers when the broadcast begins', 0],
  ['answers only later', 5000],
])('a service that %s is not needed again when every relay has failed', async (_, isDownForMs) => {
  const relays = [{ hostname: 'relay.example', port: 1935, key: 'k' }];
  const { service, running, begin, receivers } = createBroadcast({
    chooseTarget: () => relays[0] ?? null,
    forwardFailed: () => Promise.resolve(void relays.pop()),
  });
  const { answers } = service;
  if (isDownForMs > 0) service.answers = {};
  await begin();
  await vi.advanceTimersByTimeAsync(isDownForMs);
  service.answers = answers;
  await vi.advanceTimersByTimeAsync(10_000);
  expect(receivers()).toEqual(['relay.example']);
  service.answers = {};
  for (const forward of running) forward.end({ code: 1 });
  await vi.advanceTimersByTimeAsync(1000);
  expect(receivers()).toEqual(['twitch.example', 'kick.example']);
});

test('after an outage of the internet, the platforms are tried again as soon as the service answers', async () => {
  const { service, running, begin, receivers } = createBroadcast();
  await begin();
  await vi.advanceTimersByTimeAsync(1000);
  const { answers } = service;
  service.answers = {};
  for (let second = 0; second < 110; second += 1) {
    for (const ffmpeg of running) ffmpeg.end({ code: 1 });
    await vi.advanceTimersByTimeAsync(1000);
  }
  service.answers = answers;
  await vi.advanceTimersByTimeAsync(13_000);
  expect(receivers()).toHaveLength(2);
});

test('a platform that has failed gets a new chance in the next broadcast, before the streamer hears that it fails', async () => {
  const { broadcast, running, begin } = createBroadcast();
  const receptions = () => broadcast.fanOut.records.map(({ reception }) => reception);
  await begin();
  await vi.advanceTimersByTimeAsync(1000);
  for (const ffmpeg of running) ffmpeg.end({ code: 1 });
  expect(receptions()).toEqual(['refused', 'refused']);
  broadcast.stopFanOutOnly();
  broadcast.orderGoLive(true);
  await vi.advanceTimersByTimeAsync(1000);
  expect([running.size, receptions()]).toEqual([2, ['due', 'due']]);
});

test('another account never reads where the last broadcast went, but where its own goes', async () => {
  const { broadcast, begin } = createBroadcast();
  const listed = () => broadcast.fanOut.records.map(({ destination }) => destination.id);
  await begin();
  await vi.advanceTimersByTimeAsync(1000);
  broadcast.stopFanOutOnly();
  expect(listed()).toEqual(['twitch', 'kick']);
  broadcast.forget(null);
  await vi.advanceTimersByTimeAsync(1000);
  expect([broadcast.phase, listed()]).toEqual(['none', []]);
  broadcast.orderGoLive(true);
  await vi.advanceTimersByTimeAsync(1000);
  expect(listed()).toEqual(['twitch', 'kick']);
});

test('while the key of one platform cannot be read, another that refuses the broadcast is still tried less and less', async () => {
  const { service, running, begin } = createBroadcast();
  delete service.answers.kick;
  await begin();
  let tries = 0;
  for (let second = 0; second < 100; second += 1) {
    await vi.advanceTimersByTimeAsync(1000);
    for (const ffmpeg of running) {
      tries += 1;
      ffmpeg.end({ code: 1 });
    }
  }
  expect(tries).toBe(6);
});
