/** The anchor is the music player that the app pauses or turns down for song requests, and whose songs viewers see. */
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
  /** Starts the helper program for music players if it isn't running. */
  readonly helper: () => Supervisor | undefined;
  readonly onStream: OnStream;
  readonly selfIds: () => readonly string[];
}

export interface Anchor {
  readonly observe: (players: Extract<LocalMediaEvent, { readonly type: 'sessions-change' }>) => void;
  readonly setSettings: (settings: LocalMediaSettings) => Promise<void>;
  /** To be called regularly, because a player is picked only once Windows has called it current for long enough. */
  readonly keepUp: () => void;
  readonly view: () => Pick<MediaPolicyView, 'mode' | 'ack' | 'autoTarget'>;
}

export function createAnchor({ engine, perform, helper, onStream, selfIds }: AnchorWorld): Anchor {
  const autoTarget = createAutoTarget(selfIds);
  let settings = NOT_ACCEPTED;
  /** The ids of the players that Windows lists. */
  let listed: readonly string[] = [];
  let onStreamId = '';

  /** Empty if there is no player to pause or make quieter. */
  const target = (): string => {
    if (!settings.ack) return '';
    if (settings.mode === 'manual') return settings.pickedId;
    const wanted = autoTarget.target();
    const { sessionId, yielded, ducked } = engine.state();
    // During a song request, Windows calls the app's own player current. The app still follows the streamer's player,
    // whose music must go on after the request.
    const mustStay = listed.includes(sessionId) && (wanted === '' || yielded || ducked);
    return mustStay ? sessionId : wanted;
  };

  const anchor = async () => {
    // Restores the volume of the previous player before the app turns to another player.
    await perform(engine.setSettings(target(), settings));
    // The streamer may have picked another player meanwhile.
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
      // The app needs the helper program to control the music, to which the streamer must first have agreed (`ack`).
      if (settings.ack && (settings.mode === 'auto' || settings.pickedId !== '')) helper();
      await anchor();
    },
    keepUp() {
      if (target() !== engine.state().sessionId) void anchor();
    },
    view: () => ({ mode: settings.mode, ack: settings.ack, autoTarget: autoTarget.target() }),
  };
}
