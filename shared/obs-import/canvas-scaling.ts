/**
 * Converts rectangles between a real canvas and the reference frame in which scenes are laid out. Each axis is scaled
 * by itself.
 */
import { REFERENCE_FRAME } from '../scene-schema/scene.ts';

export interface Size {
  readonly w: number;
  readonly h: number;
}

export interface Rect extends Size {
  readonly x: number;
  readonly y: number;
}

/** From a canvas into the reference frame. A canvas side of 0 counts as the reference frame's side. */
export function scaleIn(rect: Rect, canvas: Size): Rect {
  return scale(
    rect,
    REFERENCE_FRAME.w / (canvas.w || REFERENCE_FRAME.w),
    REFERENCE_FRAME.h / (canvas.h || REFERENCE_FRAME.h),
  );
}

/** From the reference frame onto a canvas. */
export function scaleOut(rect: Rect, canvas: Size): Rect {
  return scale(
    rect,
    (canvas.w || REFERENCE_FRAME.w) / REFERENCE_FRAME.w,
    (canvas.h || REFERENCE_FRAME.h) / REFERENCE_FRAME.h,
  );
}

function scale({ x, y, w, h }: Rect, sx: number, sy: number): Rect {
  return { x: toWhole(x * sx), y: toWhole(y * sy), w: toWhole(w * sx), h: toWhole(h * sy) };
}

/** The nearest whole number; 0 in place of -0 and of numbers that JSON can't hold. */
function toWhole(value: number): number {
  const whole = Math.round(value);
  return Number.isFinite(whole) && whole !== 0 ? whole : 0;
}
