/**
 * Corrects recorded times after the app stood still. Nothing was recorded in that time, so a source could seem lost.
 * After the correction, the app notices a little later if a source is really gone.
 */
import type { HealthSample } from './health.ts';

/** Returns how long the app stood still, in milliseconds. Everything except a positive number counts as 0. */
export function stallLength(stallMs: unknown): number {
  const length = Number(stallMs);
  return Number.isFinite(length) && length > 0 ? length : 0;
}

/** Moves a recorded time forward by `stall` milliseconds, but not beyond `now`. */
export const laterBy = (stall: number, ts: number, now: number): number => Math.max(ts, Math.min(ts + stall, now));

/**
 * The app stood still for `stallMs` milliseconds, so this function moves the time `ts` forward by `stallMs`, but not
 * beyond `now`. If `ts` is 0 or undefined, it means "never" and stays as it is.
 */
export function forgiveTimestamp<T extends number | undefined>(ts: T, stallMs: unknown, now = Infinity): T | number {
  return ts ? laterBy(stallLength(stallMs), ts, now) : ts;
}

export function forgiveSample<T extends HealthSample | undefined>(
  sample: T,
  stallMs: unknown,
  now = Infinity,
): T | HealthSample {
  if (!sample || stallLength(stallMs) === 0) return sample;
  return { ...sample, lastTagAt: forgiveTimestamp(sample.lastTagAt, stallMs, now) };
}

export function forgiveSampleTimes(
  times: Readonly<Record<string, number | undefined>> | undefined,
  stallMs: unknown,
): Record<string, number | undefined> {
  return Object.fromEntries(Object.entries(times ?? {}).map(([slot, ts]) => [slot, forgiveTimestamp(ts, stallMs)]));
}
