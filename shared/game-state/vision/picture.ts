/** Pictures and rectangles for recognising something on a game's screen. */
import { isRecord } from '../../outside-data.ts';
import { readNumber } from './numbers.ts';

/** `data` holds the brightness of each pixel from 0 to 255, row by row. */
export interface GrayImage {
  readonly data: ArrayLike<number>;
  readonly w: number;
  readonly h: number;
}

/** A small picture, such as a banner, that is searched for in a larger one. Pixels whose `mask` is 0 are ignored. */
export interface Template extends GrayImage {
  readonly mask?: ArrayLike<number> | null | undefined;
}

/** In whole pixels from the left and the top edge of the picture. */
export interface PixelRect {
  readonly x: number;
  readonly y: number;
  readonly w: number;
  readonly h: number;
}

/** No screen has as many pixels. */
export const MAX_PIXELS = 2 ** 25;

/** What isn't a number becomes NaN, so that a wrong list gives no usable result. */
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

/** Undefined if some of the picture's pixels are missing. */
export function readPicture(value: unknown): Template | undefined {
  if (!isRecord(value)) return undefined;
  const [w, h] = [Math.floor(readNumber(value.w)), Math.floor(readNumber(value.h))];
  const data = levelsOf(value.data);
  if (!(w >= 1 && h >= 1 && data.length >= w * h)) return undefined;
  return { data, w, h, mask: value.mask == null ? null : levelsOf(value.mask) };
}
