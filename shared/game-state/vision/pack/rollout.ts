/** Decides which users already get a new description of a game's screen, and when a description is outdated. */
import { isRecord } from '../../../outside-data.ts';
import { isNumber } from './demand.ts';
import { clamp01 } from '../numbers.ts';

/** The highest confidence of an event that was recognised with an outdated description. */
export const STALE_CAP = 0.84;

/** The order of the users is fixed, so nobody is dropped when the percentage grows. */
export function inRolloutBucket(userId: unknown, gameSlug: unknown, bucketPct: unknown): boolean {
  if (!isNumber(bucketPct) || bucketPct <= 0) return false;
  if (bucketPct >= 100) return true;
  if (typeof userId !== 'string' || typeof gameSlug !== 'string' || gameSlug === '') return false;
  return fnv1a32(`${userId}:${gameSlug}`) % 100 < bucketPct;
}

function fnv1a32(text: string): number {
  let hash = 0x811c9dc5;
  for (let index = 0; index < text.length; index++) hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193);
  return hash >>> 0;
}

/** A description without a readable date counts as outdated. */
export function isExpired(pack: unknown, nowMs: unknown): boolean {
  const expiresAt = isRecord(pack) && typeof pack.expiresAt === 'string' ? Date.parse(pack.expiresAt) : NaN;
  return !(expiresAt > (isNumber(nowMs) ? nowMs : Date.now()));
}

export function effectiveEmitConfidence(claimed: unknown, pack: unknown, nowMs: unknown): number {
  const claim = isNumber(claimed) ? clamp01(claimed) : 0;
  return isExpired(pack, nowMs) ? Math.min(claim, STALE_CAP) : claim;
}
