/** Picks the player whose music gives way to requests, and tells the policy, the helper and the stream which it is. */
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
  /** Starts the helper when it doesn't run yet. */
  readonly helper: () => Supervisor | undefined;
  readonly onStream: OnStream;
  readonly selfIds: () => readonly string[];
}

export interface Anchor {
  readonly observe: (players: Extract<LocalMediaEvent, { readonly type: 'sessions-change' }>) => void;
  readonly setSettings: (settings: LocalMediaSettings) => Promise<void>;
  /** To be called now and then: a player is followed only once it has stayed Windows' choice for a while. */
  readonly keepUp: () => void;
  readonly view: () => Pick<MediaPolicyView, 'mode' | 'ack' | 'autoTarget'>;
}

export function createAnchor({ engine, perform, helper, onStream, selfIds }: AnchorWorld): Anchor {
  const autoTarget = createAutoTarget(selfIds);
  let settings = NOT_ACCEPTED;
  /** The ids of the players that Windows lists. */
  let listed: readonly string[] = [];
  let onStreamId = '';

  /** The player to follow; empty for none. */
  const target = (): string => {
    if (!settings.ack) return '';
    if (settings.mode === 'manual') return settings.pickedId;
    const wanted = autoTarget.target();
    const { sessionId, yielded, ducked } = engine.state();
    // During a request, Windows calls the app's own player current. The streamer's player stays the target, so that its
    // music resumes afterwards.
    const mustStay = listed.includes(sessionId) && (wanted === '' || yielded || ducked);
    return mustStay ? sessionId : wanted;
  };

  const anchor = async () => {
    // The policy goes first, so that the former player gets its volume and its music back.
    await perform(engine.setSettings(target(), settings));
    const { sessionId } = engine.state(); // The settings may have changed meanwhile.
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
      // Nothing starts the helper for a streamer who hasn't accepted the feature.
      if (settings.ack && (settings.mode === 'auto' || settings.pickedId !== '')) helper();
      await anchor();
    },
    keepUp() {
      if (target() !== engine.state().sessionId) void anchor();
    },
    view: () => ({ mode: settings.mode, ack: settings.ack, autoTarget: autoTarget.target() }),
  };
}
