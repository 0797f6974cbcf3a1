/*
 * Checks the pixel boxes and the list of sizes against numbers that can be worked out by hand.
 */
import { expect, test } from 'vitest';
import { resolveRoi, scaleCandidates } from './vision-roi.ts';

/**
 * The distance is measured in heights: 1920 - 0.3 * 1080 = 1596. A wider frame of 2560 moves the
 * box but keeps its size.
 */
const CORNER = { anchor: 'top_right', dx: -0.3, dy: '0.05', w: 0.25, h: 0.1 };
/**
 * The box begins at -22 and is 108 wide, so 86 pixels remain.
 */
const CUT = { anchor: 'bottom_left', dx: -0.02, dy: -0.1, w: 0.1, h: 0.2 };
/**
 * A width of 0.54 pixels is rounded to 1, but 0.43 to 0, which leaves no box.
 */
const SMALL = { anchor: 'center', dx: 0, dy: 0, w: 0.0005, h: 1 };

test.each([
  [CORNER, 1920, 1080, [1596, 54, 270, 108]],
  [CORNER, 2560, 1080, [2236, 54, 270, 108]],
  [CORNER, 3840, 2160, [3192, 108, 540, 216]],
  [CUT, 1920, 1080, [0, 972, 86, 108]],
  [SMALL, 1281, 1080, [641, 540, 1, 540]],
  [{ ...SMALL, w: 0.0004 }, 1281, 1080, null],
  [{ ...CORNER, dx: 0 }, 1920, 1080, null],
  [{ ...CORNER, anchor: 'Top_right' }, 1920, 1080, null],
  [{ ...CORNER, anchor: 'toString' }, 1920, 1080, null],
  [{ ...CORNER, w: 'wide' }, 1920, 1080, null],
  [{ anchor: 'top_left', dx: 0, dy: 0, w: 1, h: 1 }, 1, 1, [0, 0, 1, 1]],
  [{ anchor: 'top_left', dx: 0, dy: 0, w: 1, h: 1 }, 0.5, 1, null],
])('the place %j in a frame of %d x %d', (roi, width, height, expected) => {
  const [x, y, w, h] = expected ?? [];
  expect(resolveRoi(roi, width, height)).toEqual(expected && { x, y, w, h });
});

// Four steps make two pairs, 0.06 apart. An unreadable spread counts as 0, so the sizes are all 1.
test.each([
  [0.12, 4, [1, 0.94, 1.06, 0.88, 1.12]],
  [-0.1, 3, [1, 0.9, 1.1]],
  [0.5, 0, [1]],
  ['?', 3, [1, 1, 1]],
])('scales for a spread of %j in %j steps', (spread, steps, expected) => {
  const scales = scaleCandidates(spread, steps);
  expect(scales.map((scale) => Math.round(scale * 1000) / 1000)).toEqual(expected);
});
