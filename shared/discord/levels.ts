/**
 * The chat levels that the Discord bot keeps for viewers: what a message earns and what a level needs. Every program
 * must show the same levels, so these functions accept any value and never throw.
 */
import { asText, recordOf } from '../outside-data.ts';
import { decimalNumber } from './decimal-number.ts';

export const XP_PER_MESSAGE = 10;
/** The least time between two awards to one viewer. */
export const XP_COOLDOWN_MS = 60_000;
export const XP_MIN_CHARS = 3;
export const XP_DAILY_CAP = 600;
export const DEFAULT_PREFIX = '!';
export const MAX_LEVEL = 1000;

/** `days` is how long a viewer needs who earns the daily cap every day. */
export const MILESTONES = Object.freeze(
  [
    { level: 1, xp: 100, days: 0.2 },
    { level: 5, xp: 1500, days: 2.5 },
    { level: 10, xp: 5500, days: 9.2 },
    { level: 20, xp: 21_000, days: 35 },
    { level: 50, xp: 127_500, days: 212.5 },
  ].map((milestone) => Object.freeze(milestone)),
);

/** The XP that a viewer must have earned in total to reach the level. */
export function xpForLevel(n: unknown): number {
  const level = levelNumber(n);
  return 50 * level * (level + 1);
}

/** The XP that the level takes on top of the level before it. */
export function costOfLevel(n: unknown): number {
  return 100 * levelNumber(n);
}

export function levelForXp(xp: unknown): number {
  const total = Math.floor(decimalNumber(xp));
  if (!Number.isFinite(total) || total < xpForLevel(1)) return 0;
  let level = Math.min(MAX_LEVEL, Math.floor((Math.sqrt(1 + total / 12.5) - 1) / 2));
  // The square root may be rounded to the wrong side, so the exact thresholds decide.
  while (xpForLevel(level) > total) level -= 1;
  while (level < MAX_LEVEL && xpForLevel(level + 1) <= total) level += 1;
  return level;
}

export interface LevelProgress {
  readonly level: number;
  readonly xp: number;
  readonly intoLevel: number;
  /** 0 at the highest level, as is `toNext`. */
  readonly levelSpan: number;
  readonly toNext: number;
  readonly nextLevelAt: number;
}

export function progressFor(xp: unknown): LevelProgress {
  const floored = Math.floor(decimalNumber(xp));
  const total = Number.isFinite(floored) ? Math.max(0, floored) : 0;
  const level = levelForXp(total);
  const reachedAt = xpForLevel(level);
  const nextLevelAt = xpForLevel(level + 1);
  return {
    level,
    xp: total,
    intoLevel: total - reachedAt,
    levelSpan: nextLevelAt - reachedAt,
    toNext: Math.max(0, nextLevelAt - total),
    nextLevelAt,
  };
}

export interface Qualification {
  readonly ok: boolean;
  readonly reason: '' | 'empty' | 'too_short' | 'command';
}

/** Whether a message can earn XP at all. The caller checks the cooldown and the daily cap. */
export function qualifies(message?: { readonly text?: unknown; readonly prefix?: unknown }): Qualification {
  const { text, prefix } = recordOf(message);
  const written = asText(text ?? '').trim();
  if (written === '') return { ok: false, reason: 'empty' };
  if (written.length < XP_MIN_CHARS) return { ok: false, reason: 'too_short' };
  if (written.startsWith(asText(prefix ?? '') || DEFAULT_PREFIX)) return { ok: false, reason: 'command' };
  return { ok: true, reason: '' };
}

/** The level as a whole number up to `MAX_LEVEL`; 0 if the value isn't a number. */
function levelNumber(value: unknown): number {
  const level = Math.floor(decimalNumber(value));
  return Number.isFinite(level) ? Math.min(MAX_LEVEL, Math.max(0, level)) : 0;
}
