/** How the score of a template becomes a confidence. How high a score climbs depends on the template, so each has bounds. */
import { isRecord } from '../../outside-data.ts';
import { clamp01, readFinite } from './numbers.ts';

/** Scores that count as nothing and as certain. */
export interface Calibration {
  readonly rReject: number;
  readonly rAccept: number;
}

/** The most that a sighting without confirmation gets. */
export const UNCONFIRMED_CAP = 0.84;

export function usable(bounds: unknown): boolean {
  return isRecord(bounds) && readFinite(bounds.rAccept) > readFinite(bounds.rReject);
}

/** The score between its bounds, from 0 to 1. */
export function calibrated(r: unknown, bounds: unknown): number {
  if (!isRecord(bounds) || !usable(bounds)) return 0;
  const least = readFinite(bounds.rReject);
  return clamp01((readFinite(r) - least) / (readFinite(bounds.rAccept) - least));
}

/** Factors can only lower a confidence. One that can't be read voids it. */
export function combine(base: unknown, factors: unknown): number {
  const list: readonly unknown[] = Array.isArray(factors) ? factors : [];
  return list.reduce<number>((product, factor) => product * clamp01(factor), clamp01(base));
}

export function capUnconfirmed(confidence: unknown): number {
  return Math.min(UNCONFIRMED_CAP, clamp01(confidence));
}
