/** Lets pages see and control the music players that run on the PC. */
import type { BridgeHandlers } from '#protocol/bridge.ts';
import type { Refusal } from '#protocol/result.ts';
import { asText } from '#shared/outside-data.ts';
import { refusal } from '../bridge/answers.ts';
import { normalizeSeekSeconds, normalizeVerb, volumePctToLevel } from './helper/arguments.ts';
import { matchAudioSession } from './helper/mixer.ts';
import type { Supervisor } from './helper/supervisor.ts';
import { type OnStream, readSnapshot } from './now-playing/on-stream.ts';
import { shapeSessions } from './now-playing/shape.ts';
import { sessionIsSelf } from './song-requests/session-target.ts';
import type { SongRequests } from './song-requests/song-requests.ts';

export interface HandlersWorld {
  readonly isSupported: boolean;
  /** Starts the helper program for music players if it isn't running. Undefined on a system where it can't run. */
  readonly helper: () => Supervisor | undefined;
  readonly onStream: OnStream;
  readonly songRequests: SongRequests;
  readonly selfIds: () => readonly string[];
}

type LocalMediaHandlers = Pick<BridgeHandlers, Extract<keyof BridgeHandlers, `media.local.${string}`>>;

type Request = Readonly<Record<string, unknown>>;

const UNSUPPORTED = refusal('unsupported_platform');

export function localMediaHandlers(world: HandlersWorld): LocalMediaHandlers {
  const { isSupported, helper, onStream, songRequests, selfIds } = world;
  /** An empty `sessionId` stands for the player that Windows calls current. */
  const withHelper =
    <Answer>(answer: (supervisor: Supervisor, sessionId: string, request: Request) => Answer | Promise<Answer>) =>
    async (request: Request | undefined): Promise<Answer | Refusal> => {
      const supervisor = helper();
      return supervisor ? answer(supervisor, asText(request?.sessionId ?? ''), request ?? {}) : UNSUPPORTED;
    };

  return {
    'media.local.status': () => ({
      ok: true,
      supported: isSupported,
      platform: process.platform,
      duckingSupported: isSupported,
      ...(helper()?.status() ?? { running: false, ready: false, watching: '', lastError: '' }),
    }),
    'media.local.sessions': withHelper(async (supervisor) => {
      const answer = await supervisor.sessions();
      if (!answer.ok) return answer;
      const sessions = shapeSessions(answer).filter(({ id }) => !sessionIsSelf(id, selfIds()));
      const currentId = asText(answer.currentId ?? '');
      return { ok: true, sessions, currentId: sessionIsSelf(currentId, selfIds()) ? '' : currentId };
    }),
    'media.local.snapshot': withHelper((supervisor, sessionId, { art }) =>
      readSnapshot(supervisor, sessionId, { withArt: Boolean(art) }),
    ),
    'media.local.control': withHelper(async (supervisor, sessionId, request) => {
      const verb = normalizeVerb(request.verb);
      if (!verb) return refusal('bad_verb');
      const answer = await supervisor.control(sessionId, verb);
      return answer.ok ? { ok: true, applied: Boolean(answer.applied), verb } : answer;
    }),
    'media.local.seek': withHelper(async (supervisor, sessionId, request) => {
      const position = normalizeSeekSeconds(request.position);
      if (position === undefined) return refusal('bad_position');
      const answer = await supervisor.seek(sessionId, position);
      return answer.ok ? { ok: true, applied: Boolean(answer.applied), position } : answer;
    }),
    'media.local.watch': withHelper((supervisor, sessionId) => {
      supervisor.watch(sessionId);
      // Viewers then also see which song the player plays.
      void onStream.arm(supervisor, sessionId);
      return { ok: true, watching: sessionId };
    }),
    'media.local.push': async (request) => {
      const off = { enabled: false, sessionId: '' };
      if (request.enabled === false) {
        await onStream.disarm();
        return { ok: true, ...off };
      }
      const supervisor = helper();
      if (!supervisor) return { ...UNSUPPORTED, ...off };
      const sessionId = asText(request.sessionId ?? '');
      supervisor.watch(sessionId);
      return onStream.arm(supervisor, sessionId);
    },
    'media.local.setAppVolume': withHelper(async (supervisor, sessionId, request) => {
      const level = volumePctToLevel(request.pct);
      if (level === undefined) return refusal('bad_volume');
      const mixer = await supervisor.audioSessions();
      if (!mixer.ok) return mixer;
      const row = matchAudioSession(sessionId, mixer.audio);
      if (!row) return refusal('no_audio_session');
      const answer = await supervisor.setVolume(row.pid, level);
      return answer.ok ? { ok: true, applied: Boolean(answer.applied), pid: row.pid, level } : answer;
    }),
    'media.local.takeOver': () => (isSupported ? songRequests.takeOver() : UNSUPPORTED),
    'media.local.policy': () =>
      isSupported ? { ok: true, ...songRequests.view() } : { ...UNSUPPORTED, armed: false, holding: false },
    'media.local.syncPolicy': async () => {
      if (isSupported) await songRequests.sync();
      return { ok: isSupported };
    },
  };
}
