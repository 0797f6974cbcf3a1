/*
 * Feeds a steady stream into `SlotHealth` and compares the resulting sample with rates worked out
 * by hand.
 */
import { expect, test } from 'vitest';
import { SlotHealth } from './slot-health.ts';

const START = 1_000_000;

/** A message of 1000 bytes every 10 milliseconds (800 kbit/s), with a key frame every second. */
function record(health: SlotHealth, fromMs: number, toMs: number, bytes = 1000): void {
  for (let at = fromMs; at < toMs; at += 10) health.record(START + at, bytes, at % 1000 === 0);
}

test('the rate is that of the last two seconds, and the highest rate is remembered', () => {
  const health = new SlotHealth();
  record(health, 0, 1000);
  expect(health.sample).toMatchObject({ bitrateKbps: 400, declaredBitrate: undefined });
  record(health, 1000, 10_000);
  // The window includes both of its ends, so it holds 201 messages from 7990 to 9990: 201,000
  // bytes × 8 / 2000 ms = 804. The declared interval is the assumed 2000, because the first key
  // frame has none before it.
  const steady = { lastTagAt: START + 9990, bitrateKbps: 804, keyframeIntervalMs: 1000, declaredBitrate: 804 };
  expect(health.sample).toEqual({ ...steady, declaredIntervalMs: 2000 });
  record(health, 10_000, 20_000, 500);
  expect(health.sample).toMatchObject({ bitrateKbps: 402, declaredBitrate: 804 });
});

test('a forgiven stall leaves no hole in the rate', () => {
  const health = new SlotHealth();
  record(health, 0, 5000);
  // Moves everything remembered by 4 seconds. The last key frame goes from 4000 to 8000, so the
  // one at 9000 is again 1000 ms later.
  health.forgiveStall(4000);
  expect(health.sample?.lastTagAt).toBe(START + 8990);
  record(health, 9000, 9010);
  expect(health.sample).toMatchObject({ bitrateKbps: 804, keyframeIntervalMs: 1000 });
});

test('a slot that is gone has no sample, and its rate is measured anew when it is back', () => {
  const health = new SlotHealth();
  record(health, 0, 5000);
  health.forget();
  expect(health.sample).toBeUndefined();
  record(health, 5000, 5010);
  expect(health.sample).toMatchObject({ bitrateKbps: 4, declaredBitrate: 804 });
});
