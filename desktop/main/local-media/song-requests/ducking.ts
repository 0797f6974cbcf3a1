/** Makes a player quieter in Windows' mixer, and gives it back the level it had. */
import { createInTurn } from '#shared/in-turn.ts';
import { matchAudioSession } from '../helper/mixer.ts';
import type { Supervisor } from '../helper/supervisor.ts';

export interface Ducking {
  /** False: the player can't be found in the mixer. */
  readonly duck: (sessionId: string, level: number) => Promise<boolean>;
  readonly unduck: (sessionId: string) => Promise<void>;
  /** For the quit: Windows remembers the level of each program. */
  readonly end: () => Promise<void>;
}

type Mixer = Pick<Supervisor, 'audioSessions' | 'setVolume'>;

export function createDucking(helper: () => Mixer | undefined): Ducking {
  let ducked: { readonly sessionId: string; readonly level: number } | undefined;
  /** A level that is read while another change is on its way would be remembered as the player's own. */
  const inTurn = createInTurn();

  const find = async (mixer: Mixer, sessionId: string) => {
    const answer = await mixer.audioSessions();
    return answer.ok ? matchAudioSession(sessionId, answer.audio) : undefined;
  };

  const unduck = (sessionId: string) =>
    inTurn(async () => {
      const mixer = helper();
      const row = mixer && (await find(mixer, sessionId));
      if (row) await mixer.setVolume(row.pid, ducked?.level ?? 1);
      ducked = undefined;
    });

  return {
    duck: (sessionId, level) =>
      inTurn(async () => {
        const mixer = helper();
        const row = mixer && (await find(mixer, sessionId));
        if (!row) return false;
        ducked = { sessionId, level: row.volume >= 0 ? row.volume : 1 };
        await mixer.setVolume(row.pid, level);
        return true;
      }),
    unduck,
    async end() {
      const left = await inTurn(async () => ducked);
      if (left) await unduck(left.sessionId);
    },
  };
}
