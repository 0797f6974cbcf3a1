import { expect, test } from 'vitest';
import { isHealthy } from './health.ts';

const NOW = 1_000_000;

test.each([
  ['a tag of 1499 ms ago', NOW - 1499, true],
  ['a tag of 1500 ms ago', NOW - 1500, false],
  ['a tag moved into the future by a forgiven stall', NOW + 4000, true],
])('%s', (_name, lastTagAt, live) => {
  expect(isHealthy({ lastTagAt, bitrateKbps: 0, keyframeIntervalMs: 60_000 }, NOW)).toBe(live);
});

test('a slot that never sent is not live', () => {
  expect(isHealthy(undefined, 0)).toBe(false);
});
