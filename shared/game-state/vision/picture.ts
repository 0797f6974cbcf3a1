/** Gray pictures, templates and rectangles, which the modules of the screen detection pass to each other. */
import { isRecord } from '../../outside-data.ts';
import { readNumber } from './numbers.ts';

/** `data` holds the brightness of each pixel from 0 to 255, row by row. */
export interface GrayImage {
  readonly data: ArrayLike<number>;
  readonly w: number;
  readonly h: number;
}

/** Pixels whose mask is 0 don't count. Without a mask, all pixels count. */
export interface Template extends GrayImage {
  readonly mask?: ArrayLike<number> | null | undefined;
}

/** In whole pixels, from the top left corner. */
export interface PixelRect {
  readonly x: number;
  readonly y: number;
  readonly w: number;
  readonly h: number;
}

/** More pixels than the largest screen has. Larger pictures are refused. */
export const MAX_PIXELS = 2 ** 25;

/** The numbers of any list. Other members become NaN, so that no sum over them looks like a result. */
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

/** The picture with whole numbers as its sizes; undefined if it has fewer pixels than its sizes say. */
export function readPicture(value: unknown): Template | undefined {
  if (!isRecord(value)) return undefined;
  const [w, h] = [Math.floor(readNumber(value.w)), Math.floor(readNumber(value.h))];
  const data = levelsOf(value.data);
  if (!(w >= 1 && h >= 1 && data.length >= w * h)) return undefined;
  return { data, w, h, mask: value.mask == null ? null : levelsOf(value.mask) };
}
