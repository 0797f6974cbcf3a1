import { expect, test } from 'vitest';
import { forgiveSample, forgiveSampleTimes, forgiveTimestamp } from './stall-forgiveness.ts';

const sample = { lastTagAt: 5000, bitrateKbps: 6000, keyframeIntervalMs: 2000 };

test.each([
  [1000, 250, 1250],
  [1000, '250', 1250],
  [0, 250, 0],
  [undefined, 250, undefined],
  [1000, -5, 1000],
  [1000, Number.NaN, 1000],
  [1000, Infinity, 1000],
])('the time %s after a stall of %s is %s', (ts, stall, expected) => {
  expect(forgiveTimestamp(ts, stall)).toBe(expected);
});

test('a forgiven sample is a new record, and the old one stays as it was', () => {
  expect(forgiveSample(sample, 1000)).toEqual({ ...sample, lastTagAt: 6000 });
  expect(sample.lastTagAt).toBe(5000);
  expect(forgiveSample(sample, 0)).toBe(sample);
  expect(forgiveSample(undefined, 1000)).toBeUndefined();
});

test('a slot that was never seen keeps the time 0', () => {
  expect(forgiveSampleTimes({ A: 5000, B: 0 }, 1000)).toEqual({ A: 6000, B: 0 });
  expect(forgiveSampleTimes(undefined, 1000)).toEqual({});
});
