/**
 * Knows what the streamer's music player is doing. The player counts as paused as soon as the app has told it to pause,
 * so that the app doesn't send a second pause.
 */
import { steadyNow } from '#platform/os/steady-clock.ts';
import type { LocalMediaEvent, LocalMediaSnapshot } from '#protocol/local-media.ts';
import { trackKey } from '../now-playing/differ.ts';
import type { PlayerView } from './policy.ts';

/** How long a player may still report that it plays after it has confirmed a pause. */
const SHOWN_WITHIN_MS = 5000;

/** About a single player, and not about the list of players. */
export type PlayerEvent = Exclude<LocalMediaEvent, { readonly type: 'sessions-change' }>;

export interface Player {
  /** Returns true if the player has gone on to another song. */
  readonly see: (event: PlayerEvent) => boolean;
  /** Null if the player is gone. Undefined if the app doesn't know, because it last heard from another player. */
  readonly view: (sessionId: string) => PlayerView | null | undefined;
  /** Calls `pause`, which tells whether the player has obeyed, unless an earlier pause is still on its way. */
  readonly pause: (sessionId: string, pause: () => Promise<boolean>) => Promise<void>;
  /** To be called when the app tells the player to play again. */
  readonly forgetPause: (sessionId: string) => void;
}

interface Pause {
  readonly answered: Promise<void>;
  /** The latest time for the player to report that it is paused, on the clock of `steadyNow`. */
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
