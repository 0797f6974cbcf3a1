/** Reads the orders that pages and the service give to music players. A value that can't be read gives undefined. */
import { looseNumber } from '#shared/outside-data.ts';
import type { TransportVerb } from './helper-protocol.ts';

const VERBS: readonly TransportVerb[] = ['play', 'pause', 'next', 'previous'];
const OTHER_NAMES: Readonly<Record<string, string>> = { prev: 'previous', skip: 'next' };
const SEEK_MAX_SECONDS = 24 * 60 * 60;

export function normalizeVerb(value: unknown): TransportVerb | undefined {
  const word = typeof value === 'string' ? value.trim().toLowerCase() : '';
  const verb = Object.entries(OTHER_NAMES).find(([name]) => name === word)?.[1] ?? word;
  return VERBS.find((known) => known === verb);
}

/** A position before the start of the song, which may come from rounding, counts as the start. */
export function normalizeSeekSeconds(value: unknown): number | undefined {
  const seconds = looseNumber(value);
  return seconds === undefined ? undefined : clamp(seconds, SEEK_MAX_SECONDS);
}

/** Windows' volume mixer uses numbers from 0 to 1. */
export function volumePctToLevel(value: unknown): number | undefined {
  const percent = looseNumber(value);
  return percent === undefined ? undefined : Math.round(clamp(percent, 100)) / 100;
}

export function clamp(value: number, high: number): number {
  return Math.min(Math.max(value, 0), high);
}
