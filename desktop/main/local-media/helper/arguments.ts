/**
 * Reads the orders that pages and the service give to music players. If a value can't be read, the result is undefined.
 */
import type { TransportVerb } from './helper-protocol.ts';

const VERBS: readonly TransportVerb[] = ['play', 'pause', 'next', 'previous'];
const OTHER_NAMES: Readonly<Record<string, string>> = { prev: 'previous', skip: 'next' };
const SEEK_MAX_SECONDS = 24 * 60 * 60;

export function normalizeVerb(value: unknown): TransportVerb | undefined {
  const word = typeof value === 'string' ? value.trim().toLowerCase() : '';
  const verb = Object.entries(OTHER_NAMES).find(([name]) => name === word)?.[1] ?? word;
  return VERBS.find((known) => known === verb);
}

/**
 * Reads the position in a song to which the music player should jump, in seconds. A position before the start, which
 * may come from rounding, counts as the start.
 */
export function normalizeSeekSeconds(value: unknown): number | undefined {
  const seconds = readNumber(value);
  return seconds === undefined ? undefined : clamp(seconds, SEEK_MAX_SECONDS);
}

/** Turns a volume in percent into a number from 0 to 1, which Windows' volume mixer uses. */
export function volumePctToLevel(value: unknown): number | undefined {
  const percent = readNumber(value);
  return percent === undefined ? undefined : Math.round(clamp(percent, 100)) / 100;
}

/**
 * Converts a value to a number as `Number` does, so null, false and an empty text give 0. Returns undefined for objects
 * and lists, and if the result would be NaN or infinite.
 */
export function readNumber(value: unknown): number | undefined {
  const isPlain = value === null || ['number', 'string', 'boolean'].includes(typeof value);
  const number = isPlain ? Number(value) : NaN;
  return Number.isFinite(number) ? number : undefined;
}

export function clamp(value: number, high: number): number {
  return Math.min(Math.max(value, 0), high);
}
