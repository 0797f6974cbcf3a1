/**
 * Tells how similar a banner, such as "VICTORY", is to a place in a game's picture (zero-normalised cross-correlation).
 * The result is 1 if both are equal, 0 if they have nothing in common, and -1 if one is the negative of the other. A
 * difference in brightness doesn't matter.
 */
import { isRecord } from '../../outside-data.ts';
import { readNumber, readWhole } from './numbers.ts';
import { levelsOf, MAX_PIXELS, type GrayImage, type PixelRect, type Template } from './picture.ts';
import { fastSums } from './zncc/fast-sums.ts';
import { plainSums } from './zncc/plain-sums.ts';
import { readImage, readTemplate, score, type Reach } from './zncc/score.ts';

export { IMAGE_VAR_FLOOR } from './zncc/score.ts';

export interface ScanAnswer {
  readonly r: number;
  /** How far to the right of its expected place the banner was found, in pixels. */
  readonly dx: number;
  readonly dy: number;
}

/** In pixels: larger than any picture, but small enough for exact calculations. */
const FAR = 2 ** 31;

export function znccAt(img: GrayImage, tpl: Template, ox: number, oy: number): number {
  const image = readImage(img);
  const template = readTemplate(tpl);
  if (!image || !template || !Number.isInteger(ox) || !Number.isInteger(oy)) return 0;
  const isInside = ox >= 0 && oy >= 0 && ox + template.w <= image.w && oy + template.h <= image.h;
  return isInside ? score(template, plainSums(image, template)(ox, oy)) : 0;
}

/** If several places are equally similar, the topmost of them wins, then the leftmost. */
export function znccScan(
  img: GrayImage,
  tpl: Template,
  cx: number,
  cy: number,
  radius?: number,
  step?: number,
): ScanAnswer {
  const image = readImage(img);
  const template = readTemplate(tpl);
  let best: ScanAnswer = { r: 0, dx: 0, dy: 0 };
  if (!image || !template || !Number.isInteger(cx) || !Number.isInteger(cy)) return best;
  const far = readWhole(radius, 0, FAR);
  const stride = readWhole(step, 1, FAR);
  const across = reach(cx, far, stride, image.w - template.w);
  const heldRows = Math.ceil(image.data.length / image.w);
  const down = reach(cy, far, stride, Math.min(image.h - template.h, heldRows - template.rows));
  if (!across || !down) return best;
  const sums = fastSums(image, template, across, down) ?? plainSums(image, template);
  for (let y = down.first; y <= down.last; y += stride) {
    for (let x = across.first; x <= across.last; x += stride) {
      const r = score(template, sums(x, y));
      if (r > best.r) best = { r, dx: x - cx, dy: y - cy };
    }
  }
  return best;
}

/** Returns the first and the last position, along one axis, at which the banner lies completely inside the picture. */
function reach(centre: number, radius: number, step: number, room: number): Reach | undefined {
  const start = centre - radius;
  const first = start + Math.max(0, Math.ceil(-start / step)) * step;
  const last = Math.min(centre + radius, room);
  return first <= last ? { first, last } : undefined;
}

/** Missing pixels become black. */
export function rgbaToGray(rgba: ArrayLike<number>, imgW: number, rect: PixelRect) {
  const { w, h, ...corner } = isRecord(rect) ? rect : { x: 0, y: 0, w: 0, h: 0 };
  const isSized = Number.isInteger(w) && Number.isInteger(h) && w > 0 && h > 0 && w * h <= MAX_PIXELS;
  if (!isSized) return { data: new Uint8ClampedArray(), w: 0, h: 0 };
  const levels = levelsOf(rgba);
  const rowBytes = readNumber(imgW) * 4;
  const start = readNumber(corner.y) * rowBytes + readNumber(corner.x) * 4;
  // A `Uint8ClampedArray` rounds fractions by itself, and a half to the nearest even number.
  const data = new Uint8ClampedArray(w * h);
  for (let row = 0; row < h; row++) {
    let from = start + row * rowBytes;
    for (let to = row * w, end = to + w; to < end && from + 2 < levels.length; to++, from += 4) {
      if (from < 0) continue;
      data[to] = 0.299 * (levels[from] ?? NaN) + 0.587 * (levels[from + 1] ?? NaN) + 0.114 * (levels[from + 2] ?? NaN);
    }
  }
  return { data, w, h };
}
