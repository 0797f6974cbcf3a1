/**
 * Turns the similarity of a banner and a place on the screen into the confidence that the banner is there. Each banner
 * has its own limits, because a similarity that is high for one banner can be low for another.
 */
import { isRecord } from '../../outside-data.ts';
import { clamp01, readFinite } from './numbers.ts';

/** At a similarity of `rReject` or below, the confidence is 0. At `rAccept` or above, it is 1. */
export interface Calibration {
  readonly rReject: number;
  readonly rAccept: number;
}

/** The highest confidence for an event that isn't confirmed yet. */
export const UNCONFIRMED_CAP = 0.84;

export function usable(bounds: unknown): boolean {
  return isRecord(bounds) && readFinite(bounds.rAccept) > readFinite(bounds.rReject);
}

/** Turns the similarity `r` into a confidence from 0 to 1. */
export function calibrated(r: unknown, bounds: unknown): number {
  if (!isRecord(bounds) || !usable(bounds)) return 0;
  const least = readFinite(bounds.rReject);
  return clamp01((readFinite(r) - least) / (readFinite(bounds.rAccept) - least));
}

/** The factors can only lower a confidence. A factor that can't be read as a number counts as 0. */
export function combine(base: unknown, factors: unknown): number {
  const list: readonly unknown[] = Array.isArray(factors) ? factors : [];
  return list.reduce<number>((product, factor) => product * clamp01(factor), clamp01(base));
}

export function capUnconfirmed(confidence: unknown): number {
  return Math.min(UNCONFIRMED_CAP, clamp01(confidence));
}
