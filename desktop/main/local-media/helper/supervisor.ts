/** Controls music players and their volume through the helper program. Each request gets an answer, and none throws. */
import type { LocalMediaEvent, MediaHelperStatus } from '#protocol/local-media.ts';
import type { Refusal } from '#protocol/result.ts';
import { filledText } from '#shared/outside-data.ts';
import { refusal } from '../../bridge/answers.ts';
import { createDiffer } from '../now-playing/differ.ts';
import { ART_MAX_BYTES } from '../now-playing/shape.ts';
import { createHelperProcess, type Frame, type HelperProgram } from './helper-process.ts';
import type { LocalMediaHelperCommand, TransportVerb } from './helper-protocol.ts';

const REQUEST_TIMEOUT_MS = 8000;
/** Longer than for other requests, because the helper program may have to make the picture smaller. */
const ART_TIMEOUT_MS = 12_000;

/** Nobody has checked the fields of the answer yet. */
export type HelperAnswer = ({ readonly ok: true } & Frame) | Refusal;

/** An empty `sessionId` stands for the player that Windows calls current. */
export interface Supervisor {
  readonly start: () => void;
  readonly stop: () => Promise<void>;
  /** Chooses the player about which events are reported, also after a restart of the helper program. */
  readonly watch: (sessionId: string) => void;
  readonly sessions: () => Promise<HelperAnswer>;
  readonly snapshot: (sessionId: string) => Promise<HelperAnswer>;
  readonly art: (sessionId: string) => Promise<HelperAnswer>;
  readonly control: (sessionId: string, verb: TransportVerb) => Promise<HelperAnswer>;
  readonly seek: (sessionId: string, seconds: number) => Promise<HelperAnswer>;
  readonly audioSessions: () => Promise<HelperAnswer>;
  readonly setVolume: (pid: number, level: number) => Promise<HelperAnswer>;
  readonly status: () => MediaHelperStatus;
}

export function createSupervisor(program: HelperProgram, onEvent: (event: LocalMediaEvent) => void): Supervisor {
  const differ = createDiffer();
  const pending = new Map<number, (answer: HelperAnswer) => void>();
  let lastId = 0;
  let watching = '';

  const { start, stop, send, status } = createHelperProcess(program, {
    onReady() {
      differ.reset();
      if (watching) send({ cmd: 'watch', session: watching });
    },
    onFrame(frame) {
      if (frame.t === 'reply') pending.get(Number(frame.id))?.(readReply(frame));
      // An answer to a command contains less data than a poll, so a music player could seem to be gone.
      if (frame.t === 'poll') differ.push(frame, Date.now()).forEach(onEvent);
    },
    onEnd: (error) => pending.forEach((settle) => settle(refusal(error))),
  });

  const ask = (command: LocalMediaHelperCommand, timeoutMs = REQUEST_TIMEOUT_MS): Promise<HelperAnswer> => {
    lastId += 1;
    const id = lastId;
    return new Promise((resolve) => {
      const timer = setTimeout(() => settle(refusal('helper_timeout')), timeoutMs).unref();
      const settle = (answer: HelperAnswer) => {
        clearTimeout(timer);
        pending.delete(id);
        resolve(answer);
      };
      pending.set(id, settle);
      const { running, lastError } = status();
      if (!send({ ...command, id })) settle(refusal((!running && lastError) || 'helper_not_running'));
    });
  };

  return {
    start,
    stop,
    watch(session) {
      watching = session;
      send({ cmd: 'watch', session });
    },
    sessions: () => ask({ cmd: 'sessions' }),
    snapshot: (session) => ask({ cmd: 'snapshot', session }),
    art: (session) => ask({ cmd: 'art', session, maxBytes: ART_MAX_BYTES }, ART_TIMEOUT_MS),
    control: (session, verb) => ask({ cmd: 'control', session, verb }),
    seek: (session, position) => ask({ cmd: 'seek', session, position }),
    audioSessions: () => ask({ cmd: 'audioSessions' }),
    setVolume: (pid, volume) => ask({ cmd: 'setVolume', pid, volume }),
    status: () => ({ ...status(), watching }),
  };
}

function readReply(frame: Frame): HelperAnswer {
  return frame.ok === true ? { ...frame, ok: true } : refusal(filledText(frame.error) ?? 'helper_not_running');
}
