/** Does what the policy says, one action after the other: to the queue, the player and its volume. */
import { volumePctToLevel } from '../helper/arguments.ts';
import type { Supervisor } from '../helper/supervisor.ts';
import type { Ducking } from './ducking.ts';
import type { QueueHold } from './hold.ts';
import type { Player } from './player.ts';
import type { MediaPolicyAction, MediaPolicyEngine } from './policy.ts';
import { sessionIsSelf } from './session-target.ts';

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
  /** Shows the player to the policy and does what follows. */
  readonly look: () => Promise<void>;
}

export function createPerformer(world: PerformerWorld): Performer {
  const { engine, player, queueHold, ducking, helper, selfIds } = world;

  const perform = async (actions: readonly MediaPolicyAction[]): Promise<void> => {
    for (const action of actions) {
      if (action.type === 'hold') await queueHold.set(action.on);
      else if (sessionIsSelf(action.sessionId, selfIds())) {
        console.warn(`[media-policy] refusing to ${action.type} our own session`);
      } else if (action.type === 'duck') await duck(action.sessionId, action.pct);
      else if (action.type === 'unduck') await ducking.unduck(action.sessionId);
      else if (action.verb === 'pause') await pause(action.sessionId);
      else await play(action.sessionId);
    }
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
    // From here on it counts as paused. A pause that was on its way has been looked at.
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
