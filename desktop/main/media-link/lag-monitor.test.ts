import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startEventLoopLagMonitor } from './lag-monitor.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

test('only a stall of 1.5 s or more is forgiven, and by its full length', () => {
  let now = 0;
  const forgiven: number[] = [];
  startEventLoopLagMonitor(
    (stallMs) => void forgiven.push(stallMs),
    new AbortController().signal,
    () => now,
  );
  for (const lateness of [0, 1499, 1500, 0]) {
    now += 500 + lateness;
    vi.advanceTimersByTime(500);
  }
  expect(forgiven).toEqual([1500]);
});
