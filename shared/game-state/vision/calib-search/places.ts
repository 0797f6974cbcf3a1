/** How far a banner on the screen is moved and stretched, compared with the place and size that the service expects. */
import { isRecord } from '../../../outside-data.ts';
import { readFinite } from '../numbers.ts';
import { type PixelRect, readPicture } from '../picture.ts';
import * as geometry from '../vision-roi.ts';
import type { Roi } from '../vision-roi.ts';
import { SEARCH_SPREAD_H } from './constants.ts';
import { LEAST_SCALE, MOST_SCALE } from './ladder.ts';

export interface ChannelTransform {
  /** How much wider than expected the banner is. 1 means the expected width. */
  readonly scaleX: number;
  readonly scaleY: number;
  /** How many pixels further to the right than expected the banner is. */
  readonly dx: number;
  readonly dy: number;
  readonly frameW: number;
  readonly frameH: number;
}

/** `r` tells how well the banner matches the picture. In clearly different sizes, `r` is lower by at least `margin`. */
export interface Sighting extends ChannelTransform {
  readonly r: number;
  readonly margin: number;
}

/** In a web page, the script `vision-roi` may be missing, so its functions can be undefined. */
const { resolveRoi, ANCHORS }: Partial<typeof geometry> = geometry;

/** The banner's expected place with a margin around it. Null if the expected place can't be read. */
export function searchRegion(roi: unknown, frameW: unknown, frameH: unknown, spread?: unknown): PixelRect | null {
  const base = resolveRoi?.(roi, frameW, frameH);
  if (!base) return null;
  const [width, height] = [Math.floor(readFinite(frameW)), Math.floor(readFinite(frameH))];
  const reach = Math.round(Math.abs(isFiniteNumber(spread) ? spread : SEARCH_SPREAD_H) * height);
  const [x, y] = [Math.max(0, base.x - reach), Math.max(0, base.y - reach)];
  const [right, bottom] = [Math.min(width, base.x + base.w + reach), Math.min(height, base.y + base.h + reach)];
  return { x, y, w: right - x, h: bottom - y };
}

/** The banner is expected in the middle of the area `roi`, which is larger than the banner. */
export function scanToTransform(
  scan: unknown,
  region: unknown,
  roi: unknown,
  template: unknown,
  frameW: unknown,
  frameH: unknown,
): Sighting | null {
  const base = resolveRoi?.(roi, frameW, frameH);
  const picture = readPicture(template);
  if (!base || !picture || !isRecord(scan) || !isRecord(region) || scan.ok !== true) return null;
  const { scaleX, scaleY, dx, dy, r, margin } = scan;
  const { x, y } = region;
  if (!isScale(scaleX) || !isScale(scaleY)) return null;
  if (!isFiniteNumber(x) || !isFiniteNumber(y) || !isFiniteNumber(dx) || !isFiniteNumber(dy)) return null;
  return {
    scaleX,
    scaleY,
    dx: wholePixels(x + dx - base.x - (scaleX * (base.w - picture.w)) / 2),
    dy: wholePixels(y + dy - base.y - (scaleY * (base.h - picture.h)) / 2),
    r: isFiniteNumber(r) ? r : 0,
    margin: isFiniteNumber(margin) ? margin : 0,
    frameW: Math.floor(readFinite(frameW)),
    frameH: Math.floor(readFinite(frameH)),
  };
}

/** `rect` is the box that the streamer has drawn around the banner. Null if it reaches beyond the picture. */
export function hintToTransform(
  roi: unknown,
  rect: unknown,
  frameW: unknown,
  frameH: unknown,
): ChannelTransform | null {
  const base = resolveRoi?.(roi, frameW, frameH);
  if (!base || !isRecord(rect)) return null;
  const [width, height] = [Math.floor(readFinite(frameW)), Math.floor(readFinite(frameH))];
  const [x, y, w, h] = [wholePixels(rect.x), wholePixels(rect.y), wholePixels(rect.w), wholePixels(rect.h)];
  const isInside = x >= 0 && y >= 0 && w >= 1 && h >= 1 && x + w <= width && y + h <= height;
  if (!isInside) return null;
  const scale = (ratio: number) => Math.min(Math.max(ratio, LEAST_SCALE), MOST_SCALE);
  return {
    scaleX: scale(w / base.w),
    scaleY: scale(h / base.h),
    dx: x - base.x,
    dy: y - base.y,
    frameW: width,
    frameH: height,
  };
}

/** Moves and stretches `roi` as the banner was found. The result is in screen heights, so it fits every screen. */
export function applyTransform(roi: unknown, transform: unknown): Roi | null {
  if (!isRecord(roi) || !isRecord(transform)) return null;
  const { anchor } = roi;
  if (typeof anchor !== 'string' || !ANCHORS?.includes(anchor)) return null;
  const height = Math.floor(readFinite(transform.frameH));
  const [scaleX, scaleY] = [readFinite(transform.scaleX), readFinite(transform.scaleY)];
  const moved = {
    anchor,
    dx: readFinite(roi.dx) + readFinite(transform.dx) / height,
    dy: readFinite(roi.dy) + readFinite(transform.dy) / height,
    w: readFinite(roi.w) * scaleX,
    h: readFinite(roi.h) * scaleY,
  };
  const isSound = height >= 1 && isScale(scaleX) && isScale(scaleY) && moved.w > 0 && moved.h > 0;
  return isSound && Number.isFinite(moved.dx + moved.dy) ? moved : null;
}

const isFiniteNumber = (value: unknown): value is number => Number.isFinite(value);

const isScale = (value: unknown): value is number => isFiniteNumber(value) && value > 0;

/** Adding 0 turns -0 into 0. */
function wholePixels(value: unknown): number {
  return Math.round(readFinite(value)) + 0;
}
