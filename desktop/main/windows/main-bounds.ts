/** The main window gets the size and place that it had last, unless it would be outside all screens. */
import { overlap } from '#platform/shell/overlap.ts';
import type { Rectangle } from '#platform/shell/shell.ts';
import { recordOf } from '#shared/outside-data.ts';

export const MIN_SIZE = { width: 360, height: 480 };
const DEFAULT_MAIN_BOUNDS = { width: 1280, height: 800 };

export interface MainBounds {
  readonly width: number;
  readonly height: number;
  /** The top left corner. Without a position, the window is centred. */
  readonly position?: { readonly x: number; readonly y: number };
  readonly maximized?: boolean;
}

export function restoreMainBounds(saved: unknown, workAreas: () => readonly Rectangle[]): MainBounds {
  const { x, y, width, height, maximized } = recordOf(saved);
  if (typeof width !== 'number' || typeof height !== 'number') return DEFAULT_MAIN_BOUNDS;
  const size = {
    width: Math.max(MIN_SIZE.width, Math.round(width)),
    height: Math.max(MIN_SIZE.height, Math.round(height)),
  };
  const bounds = { ...size, maximized: maximized === true };
  if (typeof x !== 'number' || typeof y !== 'number') return bounds;
  const position = { x: Math.round(x), y: Math.round(y) };
  return isVisible({ ...size, ...position }, workAreas) ? { ...bounds, position } : bounds;
}

function isVisible(window: Rectangle, workAreas: () => readonly Rectangle[]): boolean {
  try {
    return workAreas().some((area) => overlap(window, area));
  } catch {
    // A centred window is visible on any screen.
    return false;
  }
}
