/** The sizes in which a banner is searched for. Size 1 is its original size. */
import { SCALE_SPREAD, SCALE_STEP } from './constants.ts';

const REACH = Math.round(SCALE_SPREAD / SCALE_STEP);

/** From the smallest to the largest size. */
export const RUNGS: readonly number[] = Array.from({ length: 2 * REACH + 1 }, (_, index) =>
  toThousandths(1 + (index - REACH) * SCALE_STEP),
);

export const LEAST_SCALE = toThousandths(1 - SCALE_SPREAD);
export const MOST_SCALE = toThousandths(1 + SCALE_SPREAD);

export function toThousandths(value: number): number {
  return Math.round(value * 1000) / 1000;
}

export function rungOf(scale: number): number {
  return Math.min(Math.max(Math.round((scale - 1) / SCALE_STEP) + REACH, 0), RUNGS.length - 1);
}

/** The original size comes first, followed by sizes that differ from it more and more. */
export function scaleLadder(): number[] {
  return RUNGS.toSorted((a, b) => Math.abs(rungOf(a) - REACH) - Math.abs(rungOf(b) - REACH) || a - b);
}
