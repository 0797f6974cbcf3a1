/**
 * Ranks the supporters on a streamer's Discord server by their subscriptions on Twitch, Kick and YouTube. The upper
 * ranks need subscriptions on several platforms.
 */
import { asText, isRecord } from '../outside-data.ts';
import { decimalNumber } from './decimal-number.ts';

/** The points for each kind of subscription. YouTube has no entries, because each channel names its own levels. */
export const TIER_ORDINAL: Readonly<Record<string, Readonly<Record<string, number>>>> = Object.freeze({
  twitch: Object.freeze({ prime: 1, 1000: 1, 2000: 2, 3000: 3 }),
  kick: Object.freeze({ subscribed: 1 }),
  youtube: Object.freeze({}),
});

export const MAX_PLATFORM_ORDINAL = 3;

export const CUMULATIVE_LADDER = Object.freeze(
  [
    { rung: 1, minScore: 1 },
    { rung: 2, minScore: 2 },
    { rung: 3, minScore: 3 },
    { rung: 4, minScore: 5 },
    { rung: 5, minScore: 7 },
  ].map((step) => Object.freeze(step)),
);

/** The streamer can change the names, so the Discord bot must recognise a rank by its number. */
export const RUNG_NAMES = Object.freeze(['Supporter', 'Supporter II', 'Supporter III', 'Champion', 'Legend'] as const);

/** A supporter gets only their highest rank, or also all ranks below it. */
export const CUMULATIVE_MODES = Object.freeze(['highest', 'stacked'] as const);
export const CUMULATIVE_MODE_DEFAULT = 'highest';

/** A level that can't be read gives 1 point. */
export function youtubeOrdinal(level: unknown): number {
  return Math.min(MAX_PLATFORM_ORDINAL, Math.max(1, wholeNumber(level)));
}

export function ordinalFor(platform: unknown, tier: unknown): number {
  const name = folded(platform);
  if (name === 'youtube') return youtubeOrdinal(tier);
  const tiers = Object.hasOwn(TIER_ORDINAL, name) ? TIER_ORDINAL[name] : undefined;
  if (!tiers) return 0;
  const token = folded(tier);
  if (token === '') return name === 'kick' ? 1 : 0;
  if (name === 'twitch' && /^[123]$/.test(token)) return Number(token);
  // An unknown kind of subscription gives as many points as the cheapest kind.
  return (Object.hasOwn(tiers, token) && tiers[token]) || 1;
}

/**
 * Only the best subscription on each platform counts. `subStates` has an entry for each platform, or is a list whose
 * entries name their platform.
 */
export function supportScore(subStates: unknown): number {
  const states: readonly (readonly [platform: unknown, state: unknown])[] = Array.isArray(subStates)
    ? subStates.map((row: unknown) => [isRecord(row) ? row.platform : '', row])
    : Object.entries(isRecord(subStates) ? subStates : {});
  const best = new Map<string, number>();
  for (const [platform, state] of states) {
    const name = folded(platform);
    best.set(name, Math.max(best.get(name) ?? 0, ordinalOf(name, state)));
  }
  return [...best.values()].reduce((sum, ordinal) => sum + ordinal, 0);
}

/** 0 if the points are too few for any rank. */
export function rungFor(score: unknown): number {
  const reached = wholeNumber(score);
  return CUMULATIVE_LADDER.findLast(({ minScore }) => minScore <= reached)?.rung ?? 0;
}

export function rungsFor(score: unknown, mode?: unknown): number[] {
  const top = rungFor(score);
  if (top === 0) return [];
  return folded(mode) === 'stacked' ? Array.from({ length: top }, (_, index) => index + 1) : [top];
}

export function rungName(rung: unknown): string {
  return RUNG_NAMES[wholeNumber(rung) - 1] ?? '';
}

function ordinalOf(platform: string, state: unknown): number {
  if (!state) return 0;
  if (!isRecord(state)) return ordinalFor(platform, state);
  return state.subscribed === false ? 0 : ordinalFor(platform, state.tier);
}

function folded(value: unknown): string {
  return asText(value ?? '')
    .trim()
    .toLowerCase();
}

function wholeNumber(value: unknown): number {
  const number = Math.floor(decimalNumber(value));
  return Number.isFinite(number) ? number : 0;
}
