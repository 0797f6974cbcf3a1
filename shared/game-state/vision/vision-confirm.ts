/**
 * Decides when a banner has really appeared on a game's screen: enough of the latest pictures must show it. After a
 * banner has gone, no new banner counts for a while.
 */
import { recordOf } from '../../outside-data.ts';
import { clamp01, readFinite } from './numbers.ts';

export interface ConfirmOptions {
  /** How many of the latest `of` pictures must show the banner. */
  readonly need?: number;
  readonly of?: number;
  /** How well a picture must match the banner to count, from 0 to 1. */
  readonly enterAt?: number;
  /** When a picture matches the banner only this well, from 0 to 1, the banner counts as gone. */
  readonly exitAt?: number;
  /** How long no new banner counts after a banner has gone. */
  readonly refractoryMs?: number;
}

export interface Confirmation {
  readonly state: 'idle' | 'arming' | 'confirmed' | 'refractory';
  /** True only for the picture that confirms the banner, and false for all later pictures of the same banner. */
  readonly rising: boolean;
}

export interface ConfirmMachine {
  readonly push: (score: unknown, nowMs: unknown) => Confirmation;
}

export function makeConfirm(options?: ConfirmOptions): ConfirmMachine {
  const { need, enterAt, exitAt, refractoryMs, ...given } = recordOf(options);
  const needed = Math.trunc(Math.max(readFinite(need) || 1, 1));
  const windowLength = Math.trunc(Math.max(readFinite(given.of) || needed, needed));
  const enter = Number.isNaN(readFinite(enterAt)) ? 0.8 : clamp01(enterAt);
  const exit = Number.isNaN(readFinite(exitAt)) ? enter * 0.75 : Math.min(clamp01(exitAt), enter);
  const pauseMs = Math.max(readFinite(refractoryMs) || 0, 0);

  let latest: boolean[] = [];
  let isConfirmed = false;
  let pauseEndsAt = -Infinity;

  function look(score: number, now: number): Confirmation['state'] {
    if (isConfirmed) {
      if (score > exit) return 'confirmed';
      isConfirmed = false;
      pauseEndsAt = now + pauseMs;
      return 'refractory';
    }
    latest = [...latest, score >= enter].slice(-windowLength);
    const hits = latest.filter(Boolean).length;
    const isPaused = now < pauseEndsAt;
    if (hits >= needed) {
      latest = [];
      isConfirmed = !isPaused;
    }
    if (isPaused) return 'refractory';
    if (isConfirmed) return 'confirmed';
    return hits > 0 ? 'arming' : 'idle';
  }

  return {
    push(score, nowMs) {
      const wasConfirmed = isConfirmed;
      const state = look(readFinite(score) || 0, readFinite(nowMs) || 0);
      return { state, rising: isConfirmed && !wasConfirmed };
    },
  };
}
