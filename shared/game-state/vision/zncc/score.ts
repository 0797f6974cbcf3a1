/**
 * Computes how similar a banner and a place in a game's picture are, from sums over their pixels. All sums are whole
 * numbers, so the fast and the slow way to add them up give the same result.
 */
import { isRecord } from '../../../outside-data.ts';
import { levelsOf, type GrayImage } from '../picture.ts';

/** The least variance of a place's brightness. Below it, the noise on a plain wall could look like a banner. */
export const IMAGE_VAR_FLOOR = 144;
const LEAST_PIXELS = 8;

/** Sums over the pixels of one place: of their brightness, its square, and its product with the banner's brightness. */
export interface Sums {
  readonly image: number;
  readonly squares: number;
  readonly products: number;
}

export type SumsAt = (x: number, y: number) => Sums;

/** The positions at which a banner is compared, along the x or the y axis. */
export interface Reach {
  readonly first: number;
  readonly last: number;
}

export interface ReadTemplate {
  readonly data: ArrayLike<number>;
  readonly mask: ArrayLike<number> | null;
  readonly w: number;
  readonly h: number;
  /** How many rows of the banner are compared, from the top. */
  readonly rows: number;
  /** How many pixels of the banner are compared. */
  readonly count: number;
  readonly sum: number;
  /** The variance of the banner's brightness, multiplied by the square of `count`. */
  readonly energy: number;
}

export function score({ count, sum, energy }: ReadTemplate, { image, squares, products }: Sums): number {
  const imageEnergy = count * squares - image * image;
  if (!(imageEnergy >= IMAGE_VAR_FLOOR * count * count)) return 0;
  const r = (count * products - image * sum) / Math.sqrt(imageEnergy * energy);
  return Number.isFinite(r) ? Math.min(Math.max(r, -1), 1) : 0;
}

export function readImage(value: unknown): GrayImage | undefined {
  if (!isRecord(value) || !isSize(value.w) || !isSize(value.h)) return undefined;
  return { data: levelsOf(value.data), w: value.w, h: value.h };
}

/** Undefined if nothing could match the banner, because it has only one colour or too few pixels. */
export function readTemplate(value: unknown): ReadTemplate | undefined {
  if (!isRecord(value) || !isSize(value.w) || !isSize(value.h)) return undefined;
  const { w, h } = value;
  const data = levelsOf(value.data);
  const mask = value.mask == null ? null : levelsOf(value.mask);
  // `w` and `h` may be far too large, so the loop ends with `mask`, or one value after the end of `data`. This missing
  // value makes `sum` NaN, and the function then returns undefined.
  const end = Math.min(w * h, mask ? mask.length : data.length + 1);
  let [last, count, sum, squares] = [0, 0, 0, 0];
  for (let index = 0; index < end; index++) {
    if (mask && !mask[index]) continue;
    const level = data[index] ?? NaN;
    last = index;
    count += 1;
    sum += level;
    squares += level * level;
  }
  const energy = count * squares - sum * sum;
  if (count < LEAST_PIXELS || !(energy > 0)) return undefined;
  return { data, mask, w, h, rows: Math.floor(last / w) + 1, count, sum, energy };
}

function isSize(value: unknown): value is number {
  return Number.isInteger(value);
}
