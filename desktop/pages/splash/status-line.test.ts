/*
 * Steps through the splash texts with fake timers and a fixed random value, which settles both the
 * order of the lines and how long each stays.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startStatusLine } from './status-line.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

// The longest stay is 2400 + floor(0.9999 * 1000) = 3399 ms.
test.each([
  [0, 2400],
  [0.9999, 3399],
])('shows every line once before any line repeats, and stops with "ready" (random value %d)', (random, stayMs) => {
  const shown: string[] = [];
  const setStatus = startStatusLine(
    (text) => shown.push(text),
    () => random,
  );
  // The first line and two rounds of the 17 others make 35.
  for (let line = 1; line <= 1 + 2 * 17; line += 1) {
    expect(shown).toHaveLength(line);
    setStatus('Loading studio…');
    vi.advanceTimersByTime(stayMs - 1);
    expect(shown).toHaveLength(line);
    vi.advanceTimersByTime(1);
  }
  expect(shown[0]).toBe('Starting up…');
  expect(new Set(shown.slice(1, 18)).size).toBe(17);
  expect(new Set(shown.slice(18, 35)).size).toBe(17);

  setStatus('Almost ready…');
  vi.advanceTimersByTime(60_000);
  setStatus('Ready');
  expect(shown.slice(-2)).toEqual(['Almost ready…', 'Ready']);
});
