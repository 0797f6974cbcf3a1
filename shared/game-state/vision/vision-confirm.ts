/**
 * Makes one event of each banner, from the scores of one template frame by frame. It appears when enough of the latest
 * frames show it, has gone when its score is low, and for a while afterwards it can't appear again.
 */
import { recordOf } from '../../outside-data.ts';
import { clamp01, readFinite } from './numbers.ts';

export interface ConfirmOptions {
  /** How many frames must show it… */
  readonly need?: number;
  /** …of how many. */
  readonly of?: number;
  /** The score that a frame needs. */
  readonly enterAt?: number;
  /** The score at which the banner has gone. */
  readonly exitAt?: number;
  /** How long it can't appear again. */
  readonly refractoryMs?: number;
}

export interface Confirmation {
  readonly state: 'idle' | 'arming' | 'confirmed' | 'refractory';
  /** In the one frame that confirms. */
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
