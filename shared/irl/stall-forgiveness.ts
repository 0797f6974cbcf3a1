/**
 * Moves recorded times by the length of a stall: a process that stood still recorded nothing, so its times look older
 * than they are. A source that died during the stall is noticed just as much later.
 */
import type { HealthSample } from './health.ts';

/** The length of a stall in ms. Anything but a positive number counts as no stall. */
export function stallLength(stallMs: unknown): number {
  const length = Number(stallMs);
  return Number.isFinite(length) && length > 0 ? length : 0;
}

/** No time is moved beyond `now`: a stall is reported only after its end, when a source may already have sent again. */
export const laterBy = (stall: number, ts: number, now: number): number => Math.max(ts, Math.min(ts + stall, now));

/** 0 and undefined mean "never seen" and stay as they are. */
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
