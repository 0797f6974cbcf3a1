/**
 * Decides when a banner has really appeared on a game's screen. Enough of the latest pictures must show the banner.
 * After a banner has gone, the app reports no new banner for a while.
 */
import { recordOf } from '../../outside-data.ts';
import { clamp01, readFinite } from './numbers.ts';

export interface ConfirmOptions {
  /** How many of the latest pictures must show the banner. `of` tells how many pictures are looked at. */
  readonly need?: number;
  readonly of?: number;
  /** How well a picture of the game must match the banner, from 0 to 1, to count as showing the banner. */
  readonly enterAt?: number;
  /**
   * A number from 0 to 1. A banner that was on the screen counts as gone when the similarity between the game's picture
   * and the banner falls to this number.
   */
  readonly exitAt?: number;
  /** How long the app reports no new banner after a banner has gone, in milliseconds. */
  readonly refractoryMs?: number;
}

export interface Confirmation {
  readonly state: 'idle' | 'arming' | 'confirmed' | 'refractory';
  /**
   * True only for the picture with which the app becomes certain that the game shows a banner, such as "VICTORY". False
   * for all later pictures of the same banner.
   */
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
