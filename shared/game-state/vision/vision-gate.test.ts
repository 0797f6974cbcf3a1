/*
 * Checks the brightness and colour tests on pictures of a few pixels, where the expected share can
 * be counted by hand.
 */
import { expect, test } from 'vitest';
import { hueFraction, hueInBand, lumaBandFraction, meanLuma, normHue, rgbToHsv } from './vision-gate.ts';

test('brightness of a picture or of its bare levels', () => {
  const gray = { data: Uint8Array.of(10, 20, 30, 40), w: 2, h: 2 };
  // Both limits belong to the range, so 20 and 30 count: 2 of 4.
  expect(lumaBandFraction(gray, 20, '30')).toBe(0.5);
  expect(lumaBandFraction(gray, 30, 20)).toBe(0);
  expect(lumaBandFraction(gray, 20, undefined)).toBe(0);
  expect(meanLuma(gray)).toBe(25);
  expect(meanLuma([10, null, 20, 30])).toBe(15);
  expect(meanLuma([])).toBe(0);
});

test('red lies on both sides of 0°', () => {
  expect(rgbToHsv(255, 0, 0)).toEqual({ h: 0, s: 1, v: 1 });
  expect(rgbToHsv(255, 0, 1).h).toBeCloseTo(359.76, 2);
  expect([rgbToHsv(0, 255, 0).h, rgbToHsv(0, 0, 255).h, rgbToHsv(255, 255, 0).h]).toEqual([120, 240, 60]);
  expect([-10, 710, 360, -360, -1e-20].map(normHue)).toEqual([350, 350, 0, 0, 0]);
  for (const hue of [0, 359.8]) {
    expect(hueInBand(hue, 350, 10)).toBe(true);
    expect(hueInBand(hue, 10, 350)).toBe(false);
  }
  const redGrayBlue = [255, 0, 1, 0, 90, 90, 90, 0, 0, 0, 255, 0];
  // The width 3.7 is cut to 3. Gray has hue 0 but no saturation, so only the red pixel counts; a
  // least saturation of 0 lets the gray one in too.
  expect(hueFraction(redGrayBlue, 3.7, 1, -10, 10, 0.1)).toBeCloseTo(1 / 3, 12);
  expect(hueFraction(redGrayBlue, 3, 1, -10, 10, 0)).toBeCloseTo(2 / 3, 12);
  expect(hueFraction(redGrayBlue, 3, 1, -10, 10, undefined)).toBe(0);
  // Eleven values are too few for three pixels of four values each.
  expect(hueFraction(redGrayBlue.slice(1), 3, 1, -10, 10, 0)).toBe(0);
});
