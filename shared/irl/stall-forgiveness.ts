/**
 * While the app stands still, it records nothing, so a source could seem lost. Recorded times therefore move forward
 * afterwards. If a source is really gone, the app notices it a little later.
 */
import type { HealthSample } from './health.ts';

/** Everything except a positive number counts as 0. */
export function stallLength(stallMs: unknown): number {
  const length = Number(stallMs);
  return Number.isFinite(length) && length > 0 ? length : 0;
}

export const laterBy = (stall: number, ts: number, now: number): number => Math.max(ts, Math.min(ts + stall, now));

/** 0 and undefined mean "never", and stay as they are. */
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
