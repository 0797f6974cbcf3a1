/**
 * Converts positions and sizes between a canvas of OBS and the 1920×1080 pixels in which the service stores scenes.
 * Width and height are converted separately.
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

/** From an OBS canvas to a stored scene. If the canvas has no width or height, that side isn't changed. */
export function scaleIn(rect: Rect, canvas: Size): Rect {
  return scale(
    rect,
    REFERENCE_FRAME.w / (canvas.w || REFERENCE_FRAME.w),
    REFERENCE_FRAME.h / (canvas.h || REFERENCE_FRAME.h),
  );
}

/** From a stored scene to an OBS canvas. */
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

/** Returns 0 for -0 and for infinite numbers, which JSON can't store. */
function toWhole(value: number): number {
  const whole = Math.round(value);
  return Number.isFinite(whole) && whole !== 0 ? whole : 0;
}
