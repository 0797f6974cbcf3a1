/**
 * The streamer's player as it was last seen, and as it will be once the pause has arrived that is on its way. Until then it
 * still says that it plays: believed, that would bring a second pause, obeyed when the music is wanted back.
 */
import { steadyNow } from '#platform/os/steady-clock.ts';
import type { LocalMediaEvent, LocalMediaSnapshot } from '#protocol/local-media.ts';
import { trackKey } from '../now-playing/differ.ts';
import type { PlayerView } from './policy.ts';

/** A player may say that it has paused before it shows it. */
const SHOWN_WITHIN_MS = 5000;

/** Nothing but the event with the list of all players is about none in particular. */
export type PlayerEvent = Exclude<LocalMediaEvent, { readonly type: 'sessions-change' }>;

export interface Player {
  /** True when this player has gone on to another song. */
  readonly see: (event: PlayerEvent) => boolean;
  /** Null when it is gone; undefined when another player was seen last, as a page can watch any. */
  readonly view: (sessionId: string) => PlayerView | null | undefined;
  /** Resolves when the player has obeyed or declined. `pause` answers which, and is called for the first of several. */
  readonly pause: (sessionId: string, pause: () => Promise<boolean>) => Promise<void>;
  /** The player is to play again, whatever was sent before. */
  readonly forgetPause: (sessionId: string) => void;
}

interface Pause {
  readonly answered: Promise<void>;
  /** On the steady clock. */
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
