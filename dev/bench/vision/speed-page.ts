/** Runs in a page of Chromium. Compares how fast the app's code and OpenCV find a small picture within a larger one. */
import { plainWideScan } from '#shared/game-state/vision/testing/plain-search.ts';
import type { Template } from '#shared/game-state/vision/picture.ts';
import { wideScan, type WideScanResult } from '#shared/game-state/vision/vision-calib-search.ts';
import { znccScan } from '#shared/game-state/vision/vision-zncc.ts';

/** What this benchmark uses of OpenCV. */
interface OpenCv {
  readonly Mat: new () => Mat;
  readonly matFromArray: (rows: number, columns: number, type: number, data: ArrayLike<number>) => Mat;
  readonly matchTemplate: (image: Mat, template: Mat, result: Mat, method: number, mask: Mat) => void;
  readonly minMaxLoc: (result: Mat) => { maxVal: number; maxLoc: { x: number; y: number } };
  readonly CV_8UC1: number;
  readonly TM_CCOEFF_NORMED: number;
}

interface Mat {
  readonly delete: () => void;
}

export interface Compared {
  readonly what: string;
  readonly ourMs: number;
  readonly otherMs: number;
  readonly isSame: boolean;
}

const BLOCK = 5;
/** After so many searches, the browser has optimised both the app's code and OpenCV. */
const WARM_UP_ROUNDS = 30;

/**
 * Shared by all calls of `texture`. The fixed start gives the same pictures at each page load, but
 * an added or moved call changes all pictures after it.
 */
let state = 1;

/** The blocks are so large that the picture can still be recognised after scaling. */
function texture(w: number, h: number): Uint8Array {
  const data = new Uint8Array(w * h);
  for (let at = 0; at < data.length; at++) {
    // `Math.imul` and `| 0` keep the state a 32-bit integer. It advances for each pixel, though
    // only the corners of blocks use it.
    state = (Math.imul(state ^ (state >>> 15), 0x2c1b3c6d) + 0x6d2b79f5) | 0;
    const [x, y] = [at % w, Math.floor(at / w)];
    // The top left pixel of a block takes the state's upper byte, 0 to 255; the others copy their
    // left neighbour or, in a block's first column, the one above. Pixel (7, 6) thus gets its
    // level from (5, 5) by way of (5, 6).
    data[at] = x % BLOCK > 0 ? (data[at - 1] ?? 0) : y % BLOCK > 0 ? (data[at - w] ?? 0) : state >>> 24;
  }
  return data;
}

/**
 * Pastes the template unchanged into a fresh texture, so one place matches exactly. It must fit
 * there: rows too wide would run on into the next row.
 */
function scene(w: number, h: number, place: { x: number; y: number }, template: Template): Template {
  const data = texture(w, h);
  for (let y = 0; y < template.h; y++) {
    const row = Array.from({ length: template.w }, (_, x) => template.data[y * template.w + x] ?? 0);
    data.set(row, (place.y + y) * w + place.x);
  }
  return { data, w, h };
}

function sought(w: number, h: number): Template & { mask: Uint8Array } {
  const data = texture(w, h);
  // The mask comes from a second texture, so its blocks of ones and zeros are independent of the
  // picture's levels. Levels from 111 up become 1.
  return { data, w, h, mask: texture(w, h).map((level) => Number(level > 110)) };
}

/** Alternates, so that other programs on this machine slow both down alike. The times are medians. */
function race(rounds: number, warmUp: number, ours: () => void, other: () => void): { ourMs: number; otherMs: number } {
  const time = (run: () => void) => {
    const start = performance.now();
    run();
    return performance.now() - start;
  };
  // Runs untimed, in the same alternation as the timed rounds.
  for (let round = 0; round < warmUp; round++) {
    ours();
    other();
  }
  const times = Array.from({ length: rounds }, () => [time(ours), time(other)] as const);
  // With 21 rounds this takes index 10, the middle of the sorted times. An odd number of rounds
  // gives a true median.
  const median = (side: 0 | 1) => times.map((pair) => pair[side]).toSorted((a, b) => a - b)[rounds >> 1] ?? NaN;
  return { ourMs: median(0), otherMs: median(1) };
}

function besideOpenCv(cv: OpenCv, w: number, h: number, radius: number): Compared {
  const template = sought(w, h);
  // The margin makes the template fit at exactly 2 * radius + 1 places in each direction, 17 for a
  // radius of 8. OpenCV tries all of them, which are the same offsets that `znccScan` gets as its
  // range.
  const picture = scene(w + 2 * radius, h + 2 * radius, { x: 3, y: 5 }, template);
  const mat = ({ w: columns, h: rows }: Template, data: ArrayLike<number>) =>
    cv.matFromArray(rows, columns, cv.CV_8UC1, data);
  // The order must match the names taken out below. OpenCV's memory lies outside the garbage
  // collector's reach, so each of these is deleted after its last use.
  const mats = [mat(picture, picture.data), mat(template, template.data), new cv.Mat(), mat(template, template.mask)];
  const [image, shape, result, mask] = mats as [Mat, Mat, Mat, Mat];
  let found = { r: 0, dx: 0, dy: 0 };
  const times = race(
    21,
    WARM_UP_ROUNDS,
    () => (found = znccScan(picture, template, radius, radius, radius, 1)),
    () => cv.matchTemplate(image, shape, result, cv.TM_CCOEFF_NORMED, mask),
  );
  const { maxLoc } = cv.minMaxLoc(result);
  for (const each of mats) each.delete();
  // Our offsets count from the centre of the range, OpenCV's from the top left: with a radius of
  // 8, the template at x 3 is dx -5, and -5 + 8 = 3. Only the places are compared, not the scores.
  const isSame = found.dx + radius === maxLoc.x && found.dy + radius === maxLoc.y;
  return { what: `${w}x${h} within ±${radius} px beside OpenCV`, ...times, isSame };
}

function besidePlainPasses(w: number, h: number, across: number, down: number): Compared {
  const template = sought(w, h);
  const picture = scene(across, down, { x: 31, y: 17 }, template);
  const results: WideScanResult[] = [];
  const times = race(
    5,
    5,
    () => (results[0] = wideScan(picture, template)),
    () => (results[1] = plainWideScan(picture, template)),
  );
  // Rounded, because the two searches add up their numbers in different orders.
  const [ours, other] = results.map((result) =>
    Object.entries(result)
      .map(([name, value]) => `${name} ${Number(value).toFixed(9)}`)
      .toSorted()
      .join(),
  );
  return { what: `wideScan for ${w}x${h} beside two plain passes`, ...times, isSame: ours === other };
}

// The bundle is an IIFE, which hides its names from the script that speed.ts evaluates, so
// `compare` must become a global. The results must keep the order of `LIMITS` there; one without a
// limit gets 0 and fails.
Object.assign(globalThis, {
  compare: (cv: OpenCv): Compared[] => [
    besideOpenCv(cv, 64, 64, 8),
    besideOpenCv(cv, 64, 64, 32),
    besideOpenCv(cv, 173, 164, 32),
    besidePlainPasses(121, 56, 300, 150),
    besidePlainPasses(173, 164, 400, 250),
  ],
});
