/**
 * Turns a template's score into a confidence. A good match scores higher with some templates than with others, so each
 * template has bounds of its own.
 */
import { isRecord } from '../../outside-data.ts';
import { clamp01, readFinite } from './numbers.ts';

/** The scores at which the confidence is 0 (`rReject`) and 1 (`rAccept`). */
export interface Calibration {
  readonly rReject: number;
  readonly rAccept: number;
}

/** The highest confidence for a sighting without confirmation. */
export const UNCONFIRMED_CAP = 0.84;

export function usable(bounds: unknown): boolean {
  return isRecord(bounds) && readFinite(bounds.rAccept) > readFinite(bounds.rReject);
}

/** The confidence for a score, from 0 at the lower bound to 1 at the upper bound. */
export function calibrated(r: unknown, bounds: unknown): number {
  if (!isRecord(bounds) || !usable(bounds)) return 0;
  const least = readFinite(bounds.rReject);
  return clamp01((readFinite(r) - least) / (readFinite(bounds.rAccept) - least));
}

/** Multiplies a confidence by factors from 0 to 1, which can only lower it. An unreadable factor counts as 0. */
export function combine(base: unknown, factors: unknown): number {
  const list: readonly unknown[] = Array.isArray(factors) ? factors : [];
  return list.reduce<number>((product, factor) => product * clamp01(factor), clamp01(base));
}

export function capUnconfirmed(confidence: unknown): number {
  return Math.min(UNCONFIRMED_CAP, clamp01(confidence));
}
