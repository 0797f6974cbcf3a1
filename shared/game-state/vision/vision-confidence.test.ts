/*
 * Checks with small numbers how similarities become confidences and how these are multiplied,
 * including what unreadable input does.
 */
import { expect, test } from 'vitest';
import { calibrated, capUnconfirmed, combine, usable } from './vision-calibrate.ts';
import { assemble, factorProduct, minCalibrated } from './vision-confidence.ts';

test('the bounds of a template turn its score into a confidence', () => {
  const bounds = { rReject: 0.25, rAccept: '0.75' };
  // The middle value gives (0.5 - 0.25) / (0.75 - 0.25) = 0.5.
  expect([0, 0.25, 0.5, 0.75, 1, NaN].map((r) => calibrated(r, bounds))).toEqual([0, 0, 0.5, 1, 1, 0]);
  expect(usable({ rReject: 0.5, rAccept: 0.5 })).toBe(false);
  expect(calibrated(1, { rReject: 0.5, rAccept: 0.5 })).toBe(0);
  expect([0.9, 0.5, 1.5, 'high'].map(capUnconfirmed)).toEqual([0.84, 0.5, 0.84, 0]);
  expect([combine(0.8, [0.5, 2]), combine(0.8, 'none'), combine(0.8, [{}])]).toEqual([0.4, 0.8, 0]);
});

test('the weakest signal decides, and unreadable scores count as 0', () => {
  // Only the banner counts: 0.9 * 0.5 = 0.45.
  expect(assemble({ claimed: 0.9, calibratedR: { banner: 0.5, scoreboard: 0.8 } })).toBe(0.45);
  expect(assemble({ claimed: 0.9, calibratedR: [0.5], factors: { roiClear: 0.5 } })).toBe(0.225);
  expect([[], {}, [0.9, 'x'], 7, null].map(minCalibrated)).toEqual([0, 0, 0, 0, 0]);
  // Missing factors change nothing, but a value that is no list or object gives 0, and 1.7 is cut
  // to 1.
  expect([undefined, {}, [1.7], [-1], 5].map(factorProduct)).toEqual([1, 1, 1, 0, 0]);
});
