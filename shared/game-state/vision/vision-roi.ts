/**
 * Computes where on the screen a banner is expected. Games adapt their picture to the height of the screen, so a place
 * is given as a distance from a corner or edge, measured in screen heights.
 */
import { isRecord } from '../../outside-data.ts';
import { readFinite, readWhole } from './numbers.ts';
import type { PixelRect } from './picture.ts';

export interface Roi {
  readonly anchor: string;
  readonly dx: number;
  readonly dy: number;
  readonly w: number;
  readonly h: number;
}

/** As fractions of the screen's width and height. */
const POINTS = {
  center: [0.5, 0.5],
  top_left: [0, 0],
  top_center: [0.5, 0],
  top_right: [1, 0],
  left_center: [0, 0.5],
  right_center: [1, 0.5],
  bottom_left: [0, 1],
  bottom_center: [0.5, 1],
  bottom_right: [1, 1],
} as const;

type Anchor = keyof typeof POINTS;

export const ANCHORS: readonly string[] = Object.freeze(Object.keys(POINTS));

/** Real searches need far fewer sizes. */
const MAX_SCALES = 9999;

function isAnchor(value: unknown): value is Anchor {
  return typeof value === 'string' && ANCHORS.includes(value);
}

/** In pixels, without the parts beyond the screen's edges. Null if nothing is left or if the place can't be read. */
export function resolveRoi(roi: unknown, frameW: unknown, frameH: unknown): PixelRect | null {
  if (!isRecord(roi) || !isAnchor(roi.anchor)) return null;
  const [width, height] = [readFinite(frameW), readFinite(frameH)];
  const [dx, dy, w, h] = [readFinite(roi.dx), readFinite(roi.dy), readFinite(roi.w), readFinite(roi.h)];
  if (!(width >= 1 && height >= 1 && w > 0 && h > 0)) return null;
  const [across, down] = POINTS[roi.anchor];
  const left = Math.round(across * width + dx * height);
  const top = Math.round(down * height + dy * height);
  const right = Math.min(left + Math.round(w * height), Math.floor(width));
  const bottom = Math.min(top + Math.round(h * height), Math.floor(height));
  const [x, y] = [Math.max(0, left), Math.max(0, top)];
  return right - x >= 1 && bottom - y >= 1 ? { x, y, w: right - x, h: bottom - y } : null;
}

/** The original size, 1, comes first, followed by sizes that differ from it more and more in both directions. */
export function scaleCandidates(spreadFraction: unknown, steps: unknown): number[] {
  const spread = Math.abs(readFinite(spreadFraction)) || 0;
  const half = Math.floor(readWhole(steps, 1, MAX_SCALES) / 2);
  const beside = Array.from({ length: half }, (_, index) => (spread / half) * (index + 1));
  return [1, ...beside.flatMap((distance) => [1 - distance, 1 + distance])];
}
