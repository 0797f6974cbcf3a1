import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { patiently } from './patience.ts';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'log').mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test.each([
  ["OBS can't start", 'OBS websocket did not come up', [0, 15, 45, 105, 225, 465, 945, 1545]],
  ['the streamer has yet to sign in', 'the service did not tell the scenes (status 401)', [0, 15, 30, 45, 60, 75, 90]],
  ['there are no scenes', 'no scenes — import from OBS first', [0]],
])('the times at which the studio that starts with the app is tried, if %s', async (_why, error, seconds) => {
  const tries: number[] = [];
  const began = performance.now();
  const over = new AbortController();
  const arm = async () => {
    tries.push((performance.now() - began) / 1000);
    return { ok: false, error } as const;
  };
  void patiently(arm, over.signal, () => false);
  await vi.advanceTimersByTimeAsync(((seconds.at(-1) ?? 0) + 1) * 1000);
  over.abort();
  expect(tries).toEqual(seconds);
});
