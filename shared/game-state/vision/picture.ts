/** Defines the pictures and rectangles that are used to recognise something on a game's screen. */
import { isRecord } from '../../outside-data.ts';
import { readNumber } from './numbers.ts';

/** A picture in shades of gray. `data` contains the brightness of each pixel from 0 to 255, row by row. */
export interface GrayImage {
  readonly data: ArrayLike<number>;
  readonly w: number;
  readonly h: number;
}

/**
 * A small picture, such as a banner, that is searched for in a game's picture. Pixels whose `mask` is 0 are ignored.
 * Without a mask, all pixels are compared.
 */
export interface Template extends GrayImage {
  readonly mask?: ArrayLike<number> | null | undefined;
}

/** A rectangle in whole pixels. `x` and `y` are the distances from the left and the top edge of the picture. */
export interface PixelRect {
  readonly x: number;
  readonly y: number;
  readonly w: number;
  readonly h: number;
}

/** The most pixels that a newly created picture may have. No screen has as many pixels. */
export const MAX_PIXELS = 2 ** 25;

/**
 * Returns the numbers of a list. Everything in the list that isn't a number becomes NaN, so that a wrong list gives no
 * usable result.
 */
export function levelsOf(data: unknown): ArrayLike<number> {
  if (isBytes(data)) return data;
  const isList = Array.isArray(data) || (ArrayBuffer.isView(data) && 'length' in data);
  return isList
    ? Float64Array.from(data as ArrayLike<unknown>, (level) => (typeof level === 'number' ? level : NaN))
    : [];
}

export function isBytes(data: unknown): data is Uint8Array | Uint8ClampedArray {
  return data instanceof Uint8Array || data instanceof Uint8ClampedArray;
}

/**
 * Reads a picture from a value of any type, and rounds its width and height down to whole numbers. Returns undefined if
 * some of the picture's pixels are missing.
 */
export function readPicture(value: unknown): Template | undefined {
  if (!isRecord(value)) return undefined;
  const [w, h] = [Math.floor(readNumber(value.w)), Math.floor(readNumber(value.h))];
  const data = levelsOf(value.data);
  if (!(w >= 1 && h >= 1 && data.length >= w * h)) return undefined;
  return { data, w, h, mask: value.mask == null ? null : levelsOf(value.mask) };
}
