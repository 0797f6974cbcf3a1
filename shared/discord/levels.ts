/** Viewers reach levels by writing in the chat. All programs of the service must show the same levels. */
import { asText, recordOf } from '../outside-data.ts';
import { decimalNumber } from './decimal-number.ts';

export const XP_PER_MESSAGE = 10;
/** A viewer can earn points (XP) with another message only after this time. */
export const XP_COOLDOWN_MS = 60_000;
export const XP_MIN_CHARS = 3;
export const XP_DAILY_CAP = 600;
export const DEFAULT_PREFIX = '!';
export const MAX_LEVEL = 1000;

/** `xp` is the total. `days` tells how long that takes if the viewer earns as much as possible every day. */
export const MILESTONES = Object.freeze(
  [
    { level: 1, xp: 100, days: 0.2 },
    { level: 5, xp: 1500, days: 2.5 },
    { level: 10, xp: 5500, days: 9.2 },
    { level: 20, xp: 21_000, days: 35 },
    { level: 50, xp: 127_500, days: 212.5 },
  ].map((milestone) => Object.freeze(milestone)),
);

/** The total, counted from level 0. */
export function xpForLevel(n: unknown): number {
  const level = levelNumber(n);
  return 50 * level * (level + 1);
}

/** Only the step from the previous level. */
export function costOfLevel(n: unknown): number {
  return 100 * levelNumber(n);
}

export function levelForXp(xp: unknown): number {
  const total = Math.floor(decimalNumber(xp));
  if (!Number.isFinite(total) || total < xpForLevel(1)) return 0;
  let level = Math.min(MAX_LEVEL, Math.floor((Math.sqrt(1 + total / 12.5) - 1) / 2));
  // Because of rounding, the computed level can be wrong by one.
  while (xpForLevel(level) > total) level -= 1;
  while (level < MAX_LEVEL && xpForLevel(level + 1) <= total) level += 1;
  return level;
}

export interface LevelProgress {
  readonly level: number;
  readonly xp: number;
  readonly intoLevel: number;
  /** The points between this level and the next. Both `levelSpan` and `toNext` are 0 at the highest level. */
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

/** Whether a message can earn points (XP). The caller must check the daily limit and the pause between messages. */
export function qualifies(message?: { readonly text?: unknown; readonly prefix?: unknown }): Qualification {
  const { text, prefix } = recordOf(message);
  const written = asText(text ?? '').trim();
  if (written === '') return { ok: false, reason: 'empty' };
  if (written.length < XP_MIN_CHARS) return { ok: false, reason: 'too_short' };
  if (written.startsWith(asText(prefix ?? '') || DEFAULT_PREFIX)) return { ok: false, reason: 'command' };
  return { ok: true, reason: '' };
}

function levelNumber(value: unknown): number {
  const level = Math.floor(decimalNumber(value));
  return Number.isFinite(level) ? Math.min(MAX_LEVEL, Math.max(0, level)) : 0;
}
