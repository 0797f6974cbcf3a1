import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '#platform/os/sleep.ts';
import { createReverseSync, type SyncWorld } from './reverse-sync.ts';

beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => void vi.useRealTimers());

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const NOTHING = { write: async () => undefined };

test('a scene is read one second after the last edit, and five seconds after the first edit at the latest', async () => {
  const looked: number[] = [];
  const sync = createReverseSync({ ...NOTHING, look: async (sceneId) => looked.push(sceneId) > 0 });
  for (let edits = 0; edits < 20; edits++) {
    sync.notify(1);
    if (edits < 3) sync.notify(2);
    await pass(300);
  }
  expect(looked).toEqual([2, 1]);
  await pass(1000);
  expect(looked).toEqual([2, 1, 1]);
  sync.notify(1);
  sync.cancelAll();
  await pass(10_000);
  expect(looked).toHaveLength(3);
});

test('a scene is read once at a time, and read again after edits made meanwhile or if OBS did not answer', async () => {
  let [running, most, runs] = [0, 0, 0];
  const look: SyncWorld['look'] = async () => {
    most = Math.max(most, ++running);
    await sleep(3000);
    running -= 1;
    return ++runs === 3;
  };
  const sync = createReverseSync({ ...NOTHING, look });
  sync.notify(1);
  setTimeout(() => sync.notify(1), 2000);
  await pass(4500);
  expect([runs, most]).toEqual([1, 1]);
  await pass(20_000);
  expect([runs, most]).toEqual([3, 1]);
});

test('the changes of a clock are written ever more rarely, and all other edits at once', async () => {
  const writtenAt: number[] = [];
  const write = async () => void writtenAt.push(Date.now() / 1000);
  const sync = createReverseSync({ look: async () => true, write });
  const changed = (field: string) => sync.writeInTime(1, new Map([[field, Date.now()]]));
  const tick = async (seconds: number) => {
    for (let second = 0; second < seconds; second += 2) {
      changed('shows clock');
      await pass(2000);
    }
  };
  await tick(600);
  const pauses = writtenAt.map((at, index) => at - (writtenAt[index - 1] ?? 0));
  expect(pauses).toEqual(pauses.toSorted((a, b) => a - b));
  expect(Math.max(...pauses)).toBeLessThanOrEqual(62);
  expect(writtenAt.length).toBeLessThan(20);

  changed('x alerts');
  await pass(1);
  expect(writtenAt.at(-1)).toBe(600);
  await tick(60);
  const last = Date.now() / 1000;
  await pass(15_000);
  expect(writtenAt.at(-1)).toBeGreaterThanOrEqual(last - 2);
});

test('each webcam that a streamer tries is written at once: a late write would replace a choice made on the phone', async () => {
  const writtenAt: number[] = [];
  const write = async () => void writtenAt.push(Date.now() / 1000);
  const sync = createReverseSync({ look: async () => true, write });
  for (let tries = 0; tries < 5; tries++) {
    sync.writeInTime(1, new Map([['shows webcam', tries]]));
    await pass(10_000);
  }
  expect(writtenAt).toEqual([0, 10, 20, 30, 40]);
});
