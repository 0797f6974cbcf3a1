/** Decides which users get a pack, and how much confidence an expired pack may still report. */
import { isRecord } from '../../../outside-data.ts';
import { isNumber } from './demand.ts';
import { clamp01 } from '../numbers.ts';

/** The highest confidence that an expired pack may report. */
export const STALE_CAP = 0.84;

/**
 * Whether the user is among the first `bucketPct` percent of a game's users. The order of users never changes, so a
 * larger share has all users of a smaller one.
 */
export function inRolloutBucket(userId: unknown, gameSlug: unknown, bucketPct: unknown): boolean {
  if (!isNumber(bucketPct) || bucketPct <= 0) return false;
  if (bucketPct >= 100) return true;
  if (typeof userId !== 'string' || typeof gameSlug !== 'string' || gameSlug === '') return false;
  return fnv1a32(`${userId}:${gameSlug}`) % 100 < bucketPct;
}

/** The FNV-1a hash over UTF-16 code units. */
function fnv1a32(text: string): number {
  let hash = 0x811c9dc5;
  for (let index = 0; index < text.length; index++) hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193);
  return hash >>> 0;
}

/** A pack without a readable `expiresAt` counts as expired. */
export function isExpired(pack: unknown, nowMs: unknown): boolean {
  const expiresAt = isRecord(pack) && typeof pack.expiresAt === 'string' ? Date.parse(pack.expiresAt) : NaN;
  return !(expiresAt > (isNumber(nowMs) ? nowMs : Date.now()));
}

/** An expired pack still reports, but with a limited confidence. */
export function effectiveEmitConfidence(claimed: unknown, pack: unknown, nowMs: unknown): number {
  const claim = isNumber(claimed) ? clamp01(claimed) : 0;
  return isExpired(pack, nowMs) ? Math.min(claim, STALE_CAP) : claim;
}
