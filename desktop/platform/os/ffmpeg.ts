/** The one way ffmpeg is run: its messages come masked, its end comes once, and it is given time to finish. */
import { type ChildProcess, spawn } from 'node:child_process';
import { Socket } from 'node:net';
import { constants, setPriority } from 'node:os';
import type { Readable } from 'node:stream';
import { errorText } from '#shared/error-text.ts';
import { ffmpegPath } from './ffmpeg-path.ts';
import { createLineSplitter } from './line-splitter.ts';
import { maskSecrets } from './mask-secrets.ts';
import { sleep } from './sleep.ts';

export interface FfmpegOptions {
  readonly args: readonly string[];
  /** The stream keys among the arguments: ffmpeg and the servers it talks to repeat them. */
  readonly secrets?: readonly string[];
  /** Connects standard output to `output`, which must then be read; otherwise it is discarded. */
  readonly pipeOutput?: boolean;
  readonly program?: string;
  /** The working folder. */
  readonly cwd?: string | undefined;
  /** Leaves the processor to the broadcast. */
  readonly isBackground?: boolean | undefined;
  /** Every line of standard error that isn't blank, trimmed and masked. */
  readonly onLine?: ((line: string) => void) | undefined;
  /** Comes exactly once, after the last line and never before `startFfmpeg` has returned. */
  readonly onExit: (exit: FfmpegExit) => void;
}

export interface FfmpegExit {
  readonly code: number | null;
  /** The signal that ended it, also when ffmpeg caught ours and left with a code of its own. */
  readonly signal: NodeJS.Signals | null;
  /** The reason why ffmpeg could not be started. */
  readonly launchError: string | null;
}

export interface Ffmpeg {
  readonly pid: number | undefined;
  readonly output: Readable | null;
  /**
   * Lets it complete its output, which viewers see as an orderly end, and ends it when it takes too long. Windows has no
   * interrupt: it would kill at once, so there `interruptAfterMs` counts for nothing.
   */
  quit(patience: { interruptAfterMs?: number; killAfterMs: number }): void;
  interrupt(patience: { killAfterMs: number }): void;
  kill(): void;
}

/** Longest wait for the last messages after the process is gone. */
const LAST_LINES_MS = 1000;

/** The type of `startFfmpeg`, for code that can be given a replacement. */
export type StartFfmpeg = (options: FfmpegOptions) => Ffmpeg;

export function startFfmpeg(options: FfmpegOptions): Ffmpeg {
  const { args, secrets = [], pipeOutput = false, program = ffmpegPath(), onLine, onExit } = options;
  const { cwd, isBackground = false } = options;
  let sentSignal: NodeJS.Signals | null = null;
  let child: ChildProcess | undefined;

  const failLaunch = (error: unknown): void => {
    const message = errorText(error);
    onExit({ code: null, signal: null, launchError: maskSecrets(message, secrets) });
  };
  const send = (signal: NodeJS.Signals): void => {
    if (child?.kill(signal)) sentSignal = signal;
  };
  const sendLater = (signal: NodeJS.Signals, afterMs: number): void => {
    setTimeout(send, afterMs, signal).unref();
  };

  try {
    child = spawn(program, args, { stdio: ['pipe', pipeOutput ? 'pipe' : 'ignore', 'pipe'], windowsHide: true, cwd });
    if (isBackground) lowerPriority(child.pid);
    const lastLine = readLines(child, (line) => onLine?.(maskSecrets(line, secrets)));
    child.on('error', (error) => {
      // A signal that can't be delivered is reported here as well.
      if (child?.pid === undefined) failLaunch(error);
    });
    child.once('exit', (code, signal) => {
      void Promise.race([lastLine, sleep(LAST_LINES_MS)]).then(() =>
        onExit({ code, signal: signal ?? sentSignal, launchError: null }),
      );
    });
    letGo(child);
  } catch (error) {
    // Most failures come as an event, but a damaged program, for one, throws.
    setImmediate(failLaunch, error);
  }

  return {
    pid: child?.pid,
    output: child?.stdout ?? null,
    quit({ interruptAfterMs, killAfterMs }) {
      child?.stdin?.write('q');
      if (interruptAfterMs !== undefined && process.platform !== 'win32') sendLater('SIGINT', interruptAfterMs);
      sendLater('SIGKILL', killAfterMs);
    },
    interrupt({ killAfterMs }) {
      send('SIGINT');
      sendLater('SIGKILL', killAfterMs);
    },
    kill: () => send('SIGKILL'),
  };
}

function lowerPriority(pid: number | undefined): void {
  try {
    if (pid !== undefined) setPriority(pid, constants.priority.PRIORITY_BELOW_NORMAL);
  } catch (error) {
    console.warn(`[ffmpeg] could not lower the priority: ${errorText(error)}`);
  }
}

/** Answers when the last line has been handed out. */
async function readLines({ stderr }: ChildProcess, onLine: (line: string) => void): Promise<void> {
  if (!stderr) return;
  const lines = createLineSplitter(onLine);
  stderr.setEncoding('utf8').on('data', (text: string) => lines.write(text));
  await new Promise((resolve) => stderr.once('close', resolve));
  lines.end();
}

/** Neither the process nor its pipes keep ours running, and a pipe that breaks only means that it has ended. */
function letGo(child: ChildProcess): void {
  child.unref();
  for (const pipe of [child.stdin, child.stdout, child.stderr]) {
    pipe?.on('error', () => {});
    if (pipe instanceof Socket) pipe.unref();
  }
}
