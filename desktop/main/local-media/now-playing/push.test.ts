import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ApiFetch } from '#protocol/api-result.ts';
import type { LocalMediaSnapshot } from '#protocol/local-media.ts';
import { trackKey } from './differ.ts';
import { createMediaPusher } from './push.ts';

beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => void vi.useRealTimers());

const can = { play: true, pause: true, next: true, previous: true, seek: true };
const SONG: LocalMediaSnapshot = {
  sessionId: 'a',
  appName: 'A',
  status: 'playing',
  title: 'One',
  artist: 'X',
  album: '',
  hasArt: false,
  position: 1,
  duration: 60,
  can,
  updatedAt: 0,
};
const NEXT = { ...SONG, title: 'Two', hasArt: true };

interface Pushed {
  readonly at: number;
  readonly title: string;
  readonly active: boolean;
  readonly artBase64?: string;
}

function setUp(answersAfterMs = 10) {
  const pushes: Pushed[] = [];
  const apiFetch: ApiFetch = async (_path, request) => {
    pushes.push({ at: Date.now(), ...(request?.body as Omit<Pushed, 'at'>) });
    await new Promise((resolve) => void setTimeout(resolve, answersAfterMs));
    return { ok: true, status: 200, data: null };
  };
  const told = () => pushes.map(({ at, title, active, artBase64 }) => [at, title, active, artBase64]);
  return { pusher: createMediaPusher(apiFetch), pushes, told };
}

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

test('a burst of changes is sent as one request, an unchanged song every 10 s, and a cover only once', async () => {
  const { pusher, pushes, told } = setUp();
  pusher.arm('a', SONG);
  await pass(2000);
  pusher.onEvent({ type: 'track-change', ts: 2000, snapshot: NEXT });
  pusher.onEvent({ type: 'status-change', ts: 2000, status: 'playing', previous: null, snapshot: NEXT });
  await pass(300);
  pusher.onEvent({ type: 'timeline', ts: 2300, sessionId: 'a', position: 7, duration: 60, status: 'playing' });
  await pass(1200);
  expect(pusher.noteArt(trackKey(SONG), 'old cover')).toBe(false);
  expect(pusher.noteArt(trackKey(NEXT), 'cover')).toBe(true);
  await pass(16_500);
  expect(told()).toEqual([
    [0, 'One', true, ''],
    [3000, 'Two', true, undefined],
    [4500, 'Two', true, 'cover'],
    [10_000, 'Two', true, undefined],
    [20_000, 'Two', true, undefined],
  ]);
  expect(pushes[1]).toMatchObject({ v: 1, sessionId: 'a', position: 7, updatedAt: 2300, canSeek: true });
});

test('a player that closes leaves no song and no cover on stream', async () => {
  const { pusher, told } = setUp();
  pusher.arm('a', { ...SONG, artBase64: 'cover' });
  await pass(100);
  pusher.onEvent({ type: 'track-change', ts: 100, snapshot: null });
  await pass(1000);
  expect(told()).toEqual([
    [0, 'One', true, 'cover'],
    [1100, '', false, ''],
  ]);
});

test('the goodbye waits for a push that is on its way, and `disarm` waits for the goodbye', async () => {
  const { pusher, told } = setUp(3000);
  pusher.arm('a', SONG);
  pusher.onEvent({ type: 'track-change', ts: 0, snapshot: NEXT });
  await pass(1500);
  let isOver = false;
  void pusher.disarm().then(() => (isOver = true));
  await pass(4400);
  expect(isOver).toBe(false);
  await pass(200);
  expect(isOver).toBe(true);
  await pass(60_000);
  expect(told()).toEqual([
    [0, 'One', true, ''],
    [3000, 'Two', false, undefined],
  ]);
});

test('a song that comes back on stream before the goodbye has gone out is sent after it, with its cover', async () => {
  const { pusher, told } = setUp(3000);
  pusher.arm('a', SONG);
  void pusher.disarm();
  await pass(1000);
  pusher.arm('a', { ...SONG, artBase64: 'cover' });
  await pass(8000);
  expect(told()).toEqual([
    [0, 'One', true, ''],
    [3000, 'One', false, undefined],
    [7000, 'One', true, 'cover'],
  ]);
});

test('a new player without a song is not shown with the song of the player before', async () => {
  const { pusher, told } = setUp();
  pusher.arm('a', SONG);
  await pass(100);
  pusher.arm('b', null);
  await pass(11_000);
  expect(told()).toHaveLength(1);
});
