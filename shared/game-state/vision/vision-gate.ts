/**
 * Tests the brightness or colour of a small part of a game's screen, to tell whether the slow search for a banner is
 * worth it there. Unreadable pictures give 0.
 */
import { isRecord } from '../../outside-data.ts';
import { readFinite } from './numbers.ts';
import { levelsOf } from './picture.ts';

/** The hue in degrees from 0 to 360, the saturation and the brightness from 0 to 1. */
export interface Hsv {
  h: number;
  s: number;
  v: number;
}

export function lumaBandFraction(gray: unknown, min: unknown, max: unknown): number {
  const levels = grayLevels(gray);
  const [low, high] = [readFinite(min), readFinite(max)];
  let inside = 0;
  for (let index = 0; index < levels.length; index++) {
    const level = levels[index] ?? NaN;
    if (level >= low && level <= high) inside += 1;
  }
  return levels.length > 0 ? inside / levels.length : 0;
}

export function meanLuma(gray: unknown): number {
  const levels = grayLevels(gray);
  let sum = 0;
  for (let index = 0; index < levels.length; index++) {
    const level = levels[index] ?? NaN;
    if (Number.isFinite(level)) sum += level;
  }
  return levels.length > 0 ? sum / levels.length : 0;
}

/** `gray` is a picture, or already the list of its brightness values. */
function grayLevels(gray: unknown): ArrayLike<number> {
  return levelsOf(isRecord(gray) && gray.data != null ? gray.data : gray);
}

export function hueFraction(
  rgba: unknown,
  w: unknown,
  h: unknown,
  hueMin: unknown,
  hueMax: unknown,
  satMin: unknown,
): number {
  const levels = levelsOf(rgba);
  const pixels = Math.trunc(readFinite(w)) * Math.trunc(readFinite(h));
  const bounds = [hueMin, hueMax, satMin].map(readFinite);
  const isReadable = Math.trunc(readFinite(w)) >= 1 && pixels >= 1 && levels.length >= 4 * pixels;
  if (!isReadable || bounds.some(Number.isNaN)) return 0;
  const [low, high, leastSaturation = 0] = [normHue(bounds[0]), normHue(bounds[1]), bounds[2]];
  const color: Hsv = { h: 0, s: 0, v: 0 };
  let inside = 0;
  for (let index = 0; index < 4 * pixels; index += 4) {
    setHsv(color, levels[index] ?? NaN, levels[index + 1] ?? NaN, levels[index + 2] ?? NaN);
    if (color.s >= leastSaturation && isBetween(color.h, low, high)) inside += 1;
  }
  return inside / pixels;
}

/** Writes the result into `out`, if given, because creating an object for each pixel would be slow. */
export function rgbToHsv(r: unknown, g: unknown, b: unknown, out?: Hsv): Hsv {
  const color = isRecord(out) ? out : { h: 0, s: 0, v: 0 };
  setHsv(color, readFinite(r), readFinite(g), readFinite(b));
  return color;
}

function setHsv(out: Hsv, r: number, g: number, b: number): void {
  const [red, green, blue] = [r / 255, g / 255, b / 255];
  const most = Math.max(red, green, blue);
  const spread = most - Math.min(red, green, blue);
  out.v = most;
  out.s = most > 0 ? spread / most : 0;
  out.h = spread === 0 ? 0 : hueOf(red, green, blue, most, spread);
}

function hueOf(red: number, green: number, blue: number, most: number, spread: number): number {
  if (most === green && most !== red) return 60 * ((blue - red) / spread + 2);
  if (most === blue && most !== red) return 60 * ((red - green) / spread + 4);
  const hue = (60 * (green - blue)) / spread;
  return hue < 0 ? hue + 360 : hue;
}

export function hueInBand(hue: unknown, lo: unknown, hi: unknown): boolean {
  return isBetween(readFinite(hue), readFinite(lo), readFinite(hi));
}

/** If `low` is above `high`, the range goes through 0°, for example from 350° to 10°. */
function isBetween(hue: number, low: number, high: number): boolean {
  if (low > high) return hue >= low || hue <= high;
  return hue >= low && hue <= high;
}

/** Turns any angle into the equal angle that is at least 0 and below 360. */
export function normHue(deg: unknown): number {
  const rest = readFinite(deg) % 360 || 0;
  // Adding 360 to a tiny negative angle gives exactly 360 after rounding, which must become 0.
  return rest < 0 ? (rest + 360) % 360 : rest;
}
