/**
 * Picks the music player that the app pauses or makes quieter for viewers' song requests. Viewers also see which song
 * this player plays.
 */
import type { LocalMediaEvent, MediaPolicyView } from '#protocol/local-media.ts';
import type { Supervisor } from '../helper/supervisor.ts';
import type { OnStream } from '../now-playing/on-stream.ts';
import type { Performer } from './performer.ts';
import type { MediaPolicyEngine } from './policy.ts';
import { createAutoTarget } from './session-target.ts';
import { type LocalMediaSettings, NOT_ACCEPTED } from './songs.ts';

export interface AnchorWorld {
  readonly engine: MediaPolicyEngine;
  readonly perform: Performer['perform'];
  /** Returns the helper program that reaches the music players, and starts it if it isn't running. */
  readonly helper: () => Supervisor | undefined;
  readonly onStream: OnStream;
  readonly selfIds: () => readonly string[];
}

export interface Anchor {
  readonly observe: (players: Extract<LocalMediaEvent, { readonly type: 'sessions-change' }>) => void;
  readonly setSettings: (settings: LocalMediaSettings) => Promise<void>;
  /**
   * Picks another music player once Windows has called that player current for long enough. Call this function
   * regularly.
   */
  readonly keepUp: () => void;
  readonly view: () => Pick<MediaPolicyView, 'mode' | 'ack' | 'autoTarget'>;
}

export function createAnchor({ engine, perform, helper, onStream, selfIds }: AnchorWorld): Anchor {
  const autoTarget = createAutoTarget(selfIds);
  let settings = NOT_ACCEPTED;
  /** The ids of the music players that Windows lists. */
  let listed: readonly string[] = [];
  let onStreamId = '';

  /**
   * Returns the id of the music player that the app pauses or makes quieter for song requests, or an empty text if
   * there is none.
   */
  const target = (): string => {
    if (!settings.ack) return '';
    if (settings.mode === 'manual') return settings.pickedId;
    const wanted = autoTarget.target();
    const { sessionId, yielded, ducked } = engine.state();
    // During a song request, Windows names the app's own music player as the current player. The app still follows the
    // streamer's player, so that the streamer's music can go on after the request.
    const mustStay = listed.includes(sessionId) && (wanted === '' || yielded || ducked);
    return mustStay ? sessionId : wanted;
  };

  const anchor = async () => {
    // Restores the volume of the previous music player before the app turns to another player.
    await perform(engine.setSettings(target(), settings));
    // The streamer may have picked another music player while the app waited, so the app looks up the choice again.
    const { sessionId } = engine.state();
    const pushed = onStream.state();
    const isPushed = pushed.armed && pushed.sessionId === sessionId;
    if (sessionId === onStreamId && (sessionId === '' || isPushed)) return;
    onStreamId = sessionId;
    const supervisor = helper();
    supervisor?.watch(sessionId);
    if (sessionId === '') await onStream.disarm();
    else if (supervisor) await onStream.arm(supervisor, sessionId);
  };

  return {
    observe(players) {
      listed = players.sessions.map(({ id }) => id);
      autoTarget.observe(players);
    },
    async setSettings(newSettings) {
      settings = newSettings;
      // Starts the helper program, which lets the app pause the streamer's music, or make it quieter, for song
      // requests. The streamer must first have agreed that the app may control the music (`ack`).
      if (settings.ack && (settings.mode === 'auto' || settings.pickedId !== '')) helper();
      await anchor();
    },
    keepUp() {
      if (target() !== engine.state().sessionId) void anchor();
    },
    view: () => ({ mode: settings.mode, ack: settings.ack, autoTarget: autoTarget.target() }),
  };
}
