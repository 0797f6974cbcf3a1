/**
 * Computes how certain it is that a game's screen shows an event: the service claims a confidence for each event, and a
 * banner that was hard to recognise lowers it.
 */
import { recordOf } from '../../outside-data.ts';
import { clamp01 } from './numbers.ts';

export { clamp01 } from './numbers.ts';

/** All are 1 for now, so they change nothing. */
export const DEFAULT_FACTORS = Object.freeze({ roiClear: 1, geometryOk: 1, plausible: 1 });

/** The lowest confidence counts: one clear banner must not make up for another that was barely visible. */
export function minCalibrated(calibratedR: unknown): number {
  const scores = valuesOf(calibratedR) ?? [];
  return scores.length > 0 ? scores.reduce<number>((least, score) => Math.min(least, clamp01(score)), 1) : 0;
}

export function factorProduct(factors: unknown): number {
  if (factors == null) return 1;
  return valuesOf(factors)?.reduce<number>((product, factor) => product * clamp01(factor), 1) ?? 0;
}

export function assemble(o: unknown): number {
  const { claimed, calibratedR, factors } = recordOf(o);
  return clamp01(clamp01(claimed) * minCalibrated(calibratedR) * factorProduct(factors));
}

function valuesOf(value: unknown): readonly unknown[] | undefined {
  return typeof value === 'object' && value !== null ? Object.values(value) : undefined;
}
