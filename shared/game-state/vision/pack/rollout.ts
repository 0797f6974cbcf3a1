/**
 * The app recognises events on a game's screen with data from the service. This file decides which users already get
 * new data, and when data is outdated.
 */
import { isRecord } from '../../../outside-data.ts';
import { isNumber } from './demand.ts';
import { clamp01 } from '../numbers.ts';

/**
 * The app recognises events on a game's screen with data from the service. If the data has expired, the confidence of
 * an event is at most this value.
 */
export const STALE_CAP = 0.84;

/**
 * Tells whether a user belongs to the first `bucketPct` percent of a game's users. The order of the users is fixed, so
 * nobody is dropped when the percentage grows.
 */
export function inRolloutBucket(userId: unknown, gameSlug: unknown, bucketPct: unknown): boolean {
  if (!isNumber(bucketPct) || bucketPct <= 0) return false;
  if (bucketPct >= 100) return true;
  if (typeof userId !== 'string' || typeof gameSlug !== 'string' || gameSlug === '') return false;
  return fnv1a32(`${userId}:${gameSlug}`) % 100 < bucketPct;
}

/** Computes a number from a text with the well-known method FNV-1a. The same text always gives the same number. */
function fnv1a32(text: string): number {
  let hash = 0x811c9dc5;
  for (let index = 0; index < text.length; index++) hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193);
  return hash >>> 0;
}

/**
 * Tells whether the data with which the app recognises a game's screen is outdated. Data without a readable date counts
 * as outdated.
 */
export function isExpired(pack: unknown, nowMs: unknown): boolean {
  const expiresAt = isRecord(pack) && typeof pack.expiresAt === 'string' ? Date.parse(pack.expiresAt) : NaN;
  return !(expiresAt > (isNumber(nowMs) ? nowMs : Date.now()));
}

/**
 * Returns the confidence with which an event on a game's screen is reported. The confidence is limited if the app has
 * recognised the event with outdated data.
 */
export function effectiveEmitConfidence(claimed: unknown, pack: unknown, nowMs: unknown): number {
  const claim = isNumber(claimed) ? clamp01(claimed) : 0;
  return isExpired(pack, nowMs) ? Math.min(claim, STALE_CAP) : claim;
}
