/** Carries out what `policy.ts` has decided: controls the music player, and makes song requests wait at the service. */
import { volumePctToLevel } from '../helper/arguments.ts';
import type { Supervisor } from '../helper/supervisor.ts';
import type { Ducking } from './ducking.ts';
import type { QueueHold } from './hold.ts';
import type { Player } from './player.ts';
import type { MediaPolicyAction, MediaPolicyEngine } from './policy.ts';
import { sessionIsSelf } from './session-target.ts';

type PlayerAction = Exclude<MediaPolicyAction, { readonly type: 'hold' }>;

export interface PerformerWorld {
  readonly engine: MediaPolicyEngine;
  readonly player: Player;
  readonly queueHold: QueueHold;
  readonly ducking: Ducking;
  readonly helper: () => Pick<Supervisor, 'control'> | undefined;
  readonly selfIds: () => readonly string[];
}

export interface Performer {
  readonly perform: (actions: readonly MediaPolicyAction[]) => Promise<void>;
  /** Sees what the music player is doing, and carries out what follows from that. */
  readonly look: () => Promise<void>;
}

export function createPerformer(world: PerformerWorld): Performer {
  const { engine, player, queueHold, ducking, helper, selfIds } = world;

  /** The music player comes before the service, which may answer slowly. */
  const perform = async (actions: readonly MediaPolicyAction[]): Promise<void> => {
    await Promise.all(actions.filter((action) => action.type !== 'hold').map(tellPlayer));
    // While the player obeyed, another decision may have been made. The service gets only the latest decision.
    if (actions.some(({ type }) => type === 'hold')) await queueHold.set(engine.state().holding);
  };

  const tellPlayer = async (action: PlayerAction): Promise<void> => {
    const { type, sessionId } = action;
    if (sessionIsSelf(sessionId, selfIds())) console.warn(`[media-policy] refusing to ${type} our own session`);
    else if (type === 'duck') await duck(sessionId, action.pct);
    else if (type === 'unduck') await ducking.unduck(sessionId);
    else if (action.verb === 'pause') await pause(sessionId);
    else await play(sessionId);
  };

  const look = () => {
    const view = player.view(engine.state().sessionId);
    return perform(view === undefined ? engine.tick() : engine.setSession(view));
  };

  const duck = async (sessionId: string, percent: number) => {
    const isDone = await ducking.duck(sessionId, volumePctToLevel(percent) ?? 1);
    if (!isDone) await perform(engine.noteDuckFailed());
  };

  const pause = async (sessionId: string) => {
    let isSent = false;
    const paused = player.pause(sessionId, async () => {
      isSent = true;
      const answer = await helper()?.control(sessionId, 'pause');
      return answer?.ok === true && answer.applied === true;
    });
    // The player counts as paused from now on, so the app decides again.
    if (isSent) void look();
    await paused;
  };

  const play = async (sessionId: string) => {
    player.forgetPause(sessionId);
    const answer = await helper()?.control(sessionId, 'play');
    if (answer?.ok === false) engine.notePlayFailed(sessionId);
  };

  return { perform, look };
}
