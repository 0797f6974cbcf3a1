import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '#platform/os/sleep.ts';
import { createReverseSync } from './reverse-sync.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

test('a scene is written a second after the last edit, and after five at the latest', async () => {
  const flushed: number[] = [];
  const sync = createReverseSync(async (sceneId) => {
    flushed.push(sceneId);
    return 'done';
  });
  for (let edits = 0; edits < 20; edits++) {
    sync.notify(1);
    if (edits < 3) sync.notify(2);
    await pass(300);
  }
  expect(flushed).toEqual([2, 1]);
  await pass(1000);
  expect(flushed).toEqual([2, 1, 1]);
  sync.notify(1);
  sync.cancelAll();
  await pass(10_000);
  expect(flushed).toHaveLength(3);
});

test('a scene is written once at a time, again after edits meanwhile, and again when it failed', async () => {
  let [running, most, runs] = [0, 0, 0];
  const sync = createReverseSync(async () => {
    most = Math.max(most, ++running);
    await sleep(3000);
    running -= 1;
    return ++runs < 3 ? 'again' : 'done';
  });
  sync.notify(1);
  setTimeout(() => sync.notify(1), 2000);
  await pass(4500);
  expect([runs, most]).toEqual([1, 1]);
  await pass(20_000);
  expect([runs, most]).toEqual([3, 1]);
});
