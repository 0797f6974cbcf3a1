/**
 * Computes the correlation from sums over the pixels that count. The sums are whole numbers, so that equal places get
 * equal scores, whether `fastSums` or `plainSums` added them up.
 */
import { isRecord } from '../../../outside-data.ts';
import { levelsOf, type GrayImage } from '../picture.ts';

/**
 * The least variance that a place needs, in squared brightness levels: the noise on a flat wall must not look like a
 * template.
 */
export const IMAGE_VAR_FLOOR = 144;
const LEAST_PIXELS = 8;

/** The sums of a place's levels, of their squares, and of their products with the template's levels. */
export interface Sums {
  readonly image: number;
  readonly squares: number;
  readonly products: number;
}

export type SumsAt = (x: number, y: number) => Sums;

/** The first and the last place in one direction. */
export interface Reach {
  readonly first: number;
  readonly last: number;
}

export interface ReadTemplate {
  readonly data: ArrayLike<number>;
  readonly mask: ArrayLike<number> | null;
  readonly w: number;
  readonly h: number;
  /** The number of rows, down to the last row with a pixel that counts. */
  readonly rows: number;
  /** How many pixels count. */
  readonly count: number;
  readonly sum: number;
  /** The variance times the count's square. */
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

/** Undefined if the template can't match anything: it's flat, lacks pixels, or too few of its pixels count. */
export function readTemplate(value: unknown): ReadTemplate | undefined {
  if (!isRecord(value) || !isSize(value.w) || !isSize(value.h)) return undefined;
  const { w, h } = value;
  const data = levelsOf(value.data);
  const mask = value.mask == null ? null : levelsOf(value.mask);
  // Reads no more pixels than there are, whatever `w` and `h` say.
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
