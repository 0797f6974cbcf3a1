/*
 * Checks the search for a moved and stretched banner, from the raw scan to the verdict that fixes
 * its new place. `blocks` makes random gray patterns, and `showing` lays a resized one over
 * another at a known place, so the right answer is known in advance. The later tests use plain
 * numbers for the steps around the scan: the area to search, the change of the expected place, and
 * the rule that turns several finds into a verdict.
 */
import { expect, test } from 'vitest';
import { seededRandom } from '../../testing/random.ts';
import type { GrayImage } from './picture.ts';
import { plainWideScan } from './testing/plain-search.ts';
import {
  applyTransform,
  hintToTransform,
  lockCriterion,
  manualAcceptFloor,
  resampleNearest,
  scaleLadder,
  scanToTransform,
  searchRegion,
  wideScan,
} from './vision-calib-search.ts';
import { resolveRoi } from './vision-roi.ts';

const ROI = { anchor: 'top_left', dx: 0.2, dy: 0.2, w: 0.22, h: 0.15 };
/**
 * The pictures share this one sequence, so adding or reordering calls of `blocks` changes the
 * pictures made afterwards.
 */
const random = seededRandom(7);

/** The random gray blocks are large, so that a search can still recognise the picture after it was stretched. */
function blocks(w: number, h: number, size: number): GrayImage {
  // Rounding up gives the cut block at the right edge its own level. A width of 121 with blocks of
  // 7 needs 18 columns; with 17, the last two pixels would take a level of the next row.
  const columns = Math.ceil(w / size);
  const levels = Array.from({ length: columns * Math.ceil(h / size) }, () => random.int(0, 255));
  const levelAt = (x: number, y: number) => levels[Math.floor(y / size) * columns + Math.floor(x / size)] ?? 0;
  return { data: Uint8Array.from({ length: w * h }, (_, i) => levelAt(i % w, Math.floor(i / w))), w, h };
}

/**
 * The resized template must fit into the 300 by 150 picture, because a row that passes the right
 * edge would run on into the next row.
 */
function showing(template: GrayImage, x: number, y: number, scaleX: number, scaleY: number): GrayImage {
  const picture = blocks(300, 150, 5);
  // The factor is the number of source pixels per result pixel, so the scale is inverted: 0.75
  // becomes 1.33, and 56 rows shrink to 42.
  const shown = resampleNearest(template, 1 / scaleX, 1 / scaleY);
  const data = Uint8Array.from(picture.data);
  for (let row = 0; row < (shown?.h ?? 0); row++) {
    data.set(shown?.data.subarray(row * shown.w, (row + 1) * shown.w) ?? [], (y + row) * picture.w + x);
  }
  return { ...picture, data };
}

test.each([
  [1, 1],
  [1, 0.75],
  [0.85, 1.15],
])('finds a template at %f of its width and %f of its height', (scaleX, scaleY) => {
  const template = blocks(121, 56, 7);
  const found = wideScan(showing(template, 90, 40, scaleX, scaleY), template);
  expect(found).toMatchObject({ ok: true, decimate: 2, stride: 2, budgetExhausted: false });
  // Neighbouring sizes differ only by a pixel or two, so the search may be wrong by one step.
  expect(Math.max(Math.abs(found.scaleX - scaleX), Math.abs(found.scaleY - scaleY))).toBeLessThan(0.051);
  // The two errors are added, so a find that is 2 pixels off sideways must have the exact height.
  expect(Math.abs(found.dx - 90) + Math.abs(found.dy - 40)).toBeLessThanOrEqual(2);
  expect(found.r).toBeGreaterThan(0.9);
  expect(found.margin).toBeGreaterThan(0.05);
});

test('gives the same result as a simple, slow version of the search', () => {
  const DEFAULT_BUDGET = 40_000_000;
  for (const [w, h, size, budget] of [
    [60, 30, 4, DEFAULT_BUDGET],
    [40, 75, 3, 2e6],
    [121, 56, 7, 9e5],
    [30, 26, 2, 3e5],
    [170, 100, 9, DEFAULT_BUDGET],
  ] as const) {
    const template = { ...blocks(w, h, size), mask: Uint8Array.from({ length: w * h }, () => random.int(0, 3)) };
    const picture = showing(template, 60, 20, 0.9, random.pick([0.75, 1, 1.1]));
    for (const opts of [{ budget }, { budget, perAxis: false }, { budget, decimate: 1 }]) {
      // Apart from `r`, everything must be equal, even the counters of a search that its budget
      // cut short.
      const { r, ...rest } = plainWideScan(picture, template, opts);
      // The two searches add up the pixels in a different order, so the last digits of `r` can differ.
      expect(wideScan(picture, template, opts)).toEqual({ ...rest, r: expect.closeTo(r, 10) as number });
    }
  }
});

test('a search stops when its budget is used up, and says so', () => {
  const template = blocks(121, 56, 7);
  const picture = showing(template, 90, 40, 1, 1);
  const whole = wideScan(picture, template);
  // At half size the template has 60 * 28 = 1680 pixels, so this budget is one short of a single
  // comparison.
  expect(wideScan(picture, template, { budget: 1679 })).toMatchObject({
    ok: false,
    budgetExhausted: true,
    pixelOps: 0,
  });
  for (const budget of [1e5, 1e6, 5e6]) {
    const found = wideScan(picture, template, { budget });
    expect(found).toMatchObject({ budget, budgetExhausted: true });
    expect(found.pixelOps).toBeLessThanOrEqual(budget);
  }
  // An even gray has no contrast to compare, which must give a score of 0 and not NaN.
  const flat = { ...picture, data: new Uint8Array(300 * 150).fill(80) };
  expect(wideScan(flat, template)).toMatchObject({ ok: false, scaleX: 1, dx: 0, dy: 0, r: 0, margin: 0 });
  expect(wideScan(picture, template, { perAxis: false }).placements).toBeLessThan(whole.placements / 2);
  expect(wideScan(null, template)).toMatchObject({ ok: false, pixelOps: 0 });
});

test('the search area is the expected place with a margin, cut at the edges of the frame', () => {
  const roi = { anchor: 'top_left', dx: 0, dy: 0.1, w: 0.2, h: 0.1 };
  // The place itself is 216 by 108 pixels at 0, 108. The margin is 43 pixels, but nothing lies to
  // the left of the frame, so the width grows once (259) and the height twice (194).
  expect(searchRegion(roi, 1920, 1080)).toEqual({ x: 0, y: 65, w: 259, h: 194 });
  // The sign of the margin is ignored: 0.02 * 1080 is 21.6, rounded to 22, so the top is 108 - 22
  // = 86.
  expect(searchRegion(roi, 1920, 1080, -0.02)).toEqual({ x: 0, y: 86, w: 238, h: 152 });
  expect(scaleLadder().slice(0, 5)).toEqual([1, 0.95, 1.05, 0.9, 1.1]);
  expect(resampleNearest({ data: new Uint8Array(16), w: 4, h: 4 }, 0.75, 0.75)).toMatchObject({ w: 5, h: 5 });
  expect(resampleNearest({ data: new Uint8Array(16), w: 4, h: 4 }, 4.5, 1)).toBeNull();
});

test('a box drawn by hand is the box that is watched, at any resolution', () => {
  const rect = { x: 300, y: 200, w: 210, h: 140 };
  const transform = hintToTransform(ROI, rect, 1920, 1080);
  expect(resolveRoi(applyTransform(ROI, transform), 1920, 1080)).toEqual(rect);
  // The transform is relative to the screen height, so doubling the resolution doubles the box.
  expect(resolveRoi(applyTransform(ROI, transform), 3840, 2160)).toMatchObject({ x: 600, y: 400, h: 280 });
  // The right edge would be at 1720 + 210 = 1930, outside the frame.
  expect(hintToTransform(ROI, { ...rect, x: 1720 }, 1920, 1080)).toBeNull();
  // 900 pixels would be 3.8 times the expected width of 238, and the scale is limited instead of
  // refused.
  expect(hintToTransform(ROI, { ...rect, w: 900 }, 1920, 1080)).toMatchObject({ scaleX: 1.3 });
});

test('a find moves the expected place so that the template is in its middle', () => {
  const template = blocks(121, 56, 7);
  const region = { x: 200, y: 200, w: 300, h: 200 };
  // `dx` and `dy` count from the corner of the region, so the template begins at 280, 260 in the
  // frame.
  const scan = { ok: true, scaleX: 1, scaleY: 0.75, dx: 80, dy: 60, r: 0.9, margin: 0.2 };
  const sighting = scanToTransform(scan, region, ROI, template, 1920, 1080);
  const moved = resolveRoi(applyTransform(ROI, sighting), 1920, 1080);
  expect(moved).toMatchObject({ w: 238, h: 121 });
  // Half of the spare width lies on each side of the template. The precision of -0.5 allows an
  // error of about 1.6 pixels.
  expect((moved?.x ?? 0) + (238 - 121) / 2).toBeCloseTo(280, -0.5);
  expect((moved?.y ?? 0) + (121 - 0.75 * 56) / 2).toBeCloseTo(260, -0.5);
  expect(scanToTransform({ ...scan, ok: false }, region, ROI, template, 1920, 1080)).toBeNull();
});

const SIGNAL = { calibration: { rReject: 0.5, rAccept: 0.9 }, confirm: { threshold: 0.6 } };
const SEEN = { scaleX: 1, scaleY: 0.75, dx: 4, dy: -2, r: 0.8, margin: 0.2, frameW: 1920, frameH: 1080 };
type Change = Partial<Record<keyof typeof SEEN, unknown>>;

// Only the last three finds count, so the score of 0.1 in the first case does no harm. In the
// second case a margin of 0.01 makes the verdict fall back to size 1, although the finds say 0.75.
// Offsets may differ by 1 pixel, but not by 2.
test.each<[string, readonly (Change | null)[], object]>([
  ['ok', [{ r: 0.1 }, {}, { dx: 5, r: 0.9 }, {}], { scaleY: 0.75, dx: 4, rAtLock: 0.8 }],
  ['ok', [{ margin: 0.01 }, { scaleY: 0.8 }, {}], { scaleX: 1, scaleY: 1 }],
  ['too_few', [{}, {}], {}],
  ['too_few', [{}, null, {}], {}],
  ['unstable_offset', [{ dx: 3 }, {}, { dx: 5 }], {}],
  ['unstable_offset', [{ dx: 'x' }, {}, {}], {}],
  ['below_reject', [{}, { r: 0.49 }, {}], {}],
  ['dims_changed', [{}, {}, { frameH: 720 }], {}],
  ['unstable_scale', [{}, { scaleX: 1.05 }, {}], {}],
])('the verdict is "%s" for the finds %j', (reason, changes, transform) => {
  const verdict = lockCriterion(
    changes.map((change) => change && { ...SEEN, ...change }),
    SIGNAL,
  );
  expect(verdict).toMatchObject({ reason, locked: reason === 'ok' });
  if (reason === 'ok') expect(verdict.transform).toMatchObject(transform);
});

test('a place marked by hand needs a higher score', () => {
  // The floor is the middle between 0.5 and 0.9, unless the threshold of the signal is higher, as
  // in the next line.
  expect(manualAcceptFloor(SIGNAL)).toBe(0.7);
  expect(manualAcceptFloor({ ...SIGNAL, confirm: { threshold: 0.8 } })).toBe(0.8);
  expect(manualAcceptFloor({})).toBeNaN();
  const low = [SEEN, SEEN, { ...SEEN, r: 0.69 }];
  expect(lockCriterion(low, SIGNAL).locked).toBe(true);
  expect(lockCriterion(low, SIGNAL, { manual: true }).reason).toBe('below_manual_floor');
  expect(lockCriterion(low, {}).reason).toBe('no_calibration');
});
