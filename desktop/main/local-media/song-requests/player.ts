/**
 * Knows what the streamer's player does. A player that was told to pause counts as paused before it says so. Otherwise
 * the app would send a second pause, which might arrive when the music should play again.
 */
import { steadyNow } from '#platform/os/steady-clock.ts';
import type { LocalMediaEvent, LocalMediaSnapshot } from '#protocol/local-media.ts';
import { trackKey } from '../now-playing/differ.ts';
import type { PlayerView } from './policy.ts';

/** How long a player that has confirmed a pause may still report that it plays. */
const SHOWN_WITHIN_MS = 5000;

/** An event about a single player. */
export type PlayerEvent = Exclude<LocalMediaEvent, { readonly type: 'sessions-change' }>;

export interface Player {
  /** Answers whether the player has gone on to another song. */
  readonly see: (event: PlayerEvent) => boolean;
  /** Null if the player is gone. Undefined if another player was seen last, since a page can watch any player. */
  readonly view: (sessionId: string) => PlayerView | null | undefined;
  /** Calls `pause` unless a pause is on its way. Resolves once the player has obeyed (`pause` answers true) or declined. */
  readonly pause: (sessionId: string, pause: () => Promise<boolean>) => Promise<void>;
  /** To be called when the player should play again: earlier pauses no longer count. */
  readonly forgetPause: (sessionId: string) => void;
}

interface Pause {
  readonly answered: Promise<void>;
  /** When the player's status must show the pause, on the steady clock. */
  mustShowBy: number;
}

export function createPlayer(): Player {
  let seen: ({ readonly sessionId: string } & PlayerView) | null | undefined;
  let track: LocalMediaSnapshot | undefined;
  const pauses = new Map<string, Pause>();

  const pauseOnItsWay = (sessionId: string): Pause | undefined => {
    const pause = pauses.get(sessionId);
    return pause && pause.mustShowBy > steadyNow() ? pause : undefined;
  };

  return {
    see(event) {
      const player = event.type === 'timeline' ? event : event.snapshot;
      seen = player && { ...player, updatedAt: steadyNow() };
      if (seen && seen.status !== 'playing') pauses.delete(seen.sessionId);
      if (event.type !== 'track-change' || !event.snapshot) return false;
      const before = track;
      track = event.snapshot;
      return before?.sessionId === track.sessionId && trackKey(before) !== trackKey(track);
    },
    view(sessionId) {
      if (!seen) return seen;
      if (seen.sessionId.toLowerCase() !== sessionId.toLowerCase()) return undefined;
      return pauseOnItsWay(seen.sessionId) ? { ...seen, status: 'paused' } : seen;
    },
    pause(sessionId, send) {
      const earlier = pauseOnItsWay(sessionId);
      if (earlier) return earlier.answered;
      const answered = send().then((isTaken) => {
        pause.mustShowBy = isTaken ? steadyNow() + SHOWN_WITHIN_MS : 0;
      });
      const pause = { answered, mustShowBy: Infinity };
      pauses.set(sessionId, pause);
      return answered;
    },
    forgetPause: (sessionId) => void pauses.delete(sessionId),
  };
}
