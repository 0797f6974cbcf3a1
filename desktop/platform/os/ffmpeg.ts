/**
 * Starts and ends ffmpeg for the whole app. Masks stream keys in ffmpeg's messages, and gives it time to finish its
 * output.
 */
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
  /**
   * The stream keys to mask in ffmpeg's messages. Such a message can contain a key, for example in the address of a
   * platform.
   */
  readonly secrets?: readonly string[];
  /**
   * Whether the caller gets ffmpeg's standard output as `output`, and then must read it. Otherwise the output is
   * discarded.
   */
  readonly pipeOutput?: boolean;
  readonly program?: string;
  readonly cwd?: string | undefined;
  /** Whether ffmpeg runs with a lower priority than the broadcast. */
  readonly isBackground?: boolean | undefined;
  /**
   * Gets each line that ffmpeg writes to standard error, trimmed and with masked stream keys. Blank lines are left out.
   */
  readonly onLine?: ((line: string) => void) | undefined;
  /**
   * Is called when ffmpeg has ended or could not be started. It is called exactly once, after ffmpeg's last message,
   * and never before `startFfmpeg` has returned.
   */
  readonly onExit: (exit: FfmpegExit) => void;
}

export interface FfmpegExit {
  readonly code: number | null;
  /**
   * The signal that ended ffmpeg. If the app sent ffmpeg a signal and ffmpeg then exited by itself, that signal is
   * reported too.
   */
  readonly signal: NodeJS.Signals | null;
  /** The reason why ffmpeg could not be started, or null if it started. */
  readonly launchError: string | null;
}

export interface Ffmpeg {
  readonly pid: number | undefined;
  readonly output: Readable | null;
  /**
   * Asks ffmpeg to finish its output, so that viewers see an orderly end. If ffmpeg still runs after
   * `interruptAfterMs`, it is interrupted. If it still runs after `killAfterMs`, it is killed.
   */
  quit(patience: { interruptAfterMs?: number; killAfterMs: number }): void;
  interrupt(patience: { killAfterMs: number }): void;
  kill(): void;
}

/** The longest wait for ffmpeg's last messages after its process has ended. */
const LAST_LINES_MS = 1000;

/** The type of `startFfmpeg`, for code that gets the function as an argument, so that tests can replace it. */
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
      // Node also raises the event `error` when a signal could not be delivered. Only a process without an id has
      // failed to start.
      if (child?.pid === undefined) failLaunch(error);
    });
    child.once('exit', (code, signal) => {
      void Promise.race([lastLine, sleep(LAST_LINES_MS)]).then(() =>
        onExit({ code, signal: signal ?? sentSignal, launchError: null }),
      );
    });
    letGo(child);
  } catch (error) {
    // Node reports most failed starts with the event `error`. For some, such as a damaged program file, it throws an
    // error.
    setImmediate(failLaunch, error);
  }

  return {
    pid: child?.pid,
    output: child?.stdout ?? null,
    quit({ interruptAfterMs, killAfterMs }) {
      child?.stdin?.write('q');
      // On Windows, an interrupt would kill ffmpeg at once.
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

/** Calls `onLine` with each line that ffmpeg writes, and resolves after the last line. */
async function readLines({ stderr }: ChildProcess, onLine: (line: string) => void): Promise<void> {
  if (!stderr) return;
  const lines = createLineSplitter(onLine);
  stderr.setEncoding('utf8').on('data', (text: string) => lines.write(text));
  await new Promise((resolve) => stderr.once('close', resolve));
  lines.end();
}

/**
 * Allows this process to end while ffmpeg still runs. Ignores errors of ffmpeg's pipes, because they only mean that
 * ffmpeg has ended.
 */
function letGo(child: ChildProcess): void {
  child.unref();
  for (const pipe of [child.stdin, child.stdout, child.stderr]) {
    pipe?.on('error', () => {});
    if (pipe instanceof Socket) pipe.unref();
  }
}
