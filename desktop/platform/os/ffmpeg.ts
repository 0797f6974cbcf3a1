/** Starts every ffmpeg of the app, keeps stream keys out of its messages, and gives it time to finish its output. */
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
  /** The stream keys to mask in ffmpeg's messages, which name the addresses of the platforms. */
  readonly secrets?: readonly string[];
  /** If true, the caller must read `output`. */
  readonly pipeOutput?: boolean;
  readonly program?: string;
  readonly cwd?: string | undefined;
  /** Whether ffmpeg runs with a lower priority than the broadcast. */
  readonly isBackground?: boolean | undefined;
  /** Gets the lines of standard error, trimmed and with masked stream keys, but no blank lines. */
  readonly onLine?: ((line: string) => void) | undefined;
  /** Called once, after ffmpeg's last message or if the start fails, but never before `startFfmpeg` has returned. */
  readonly onExit: (exit: FfmpegExit) => void;
}

export interface FfmpegExit {
  readonly code: number | null;
  /** Also the signal that the app sent, if ffmpeg caught the signal and then exited by itself. */
  readonly signal: NodeJS.Signals | null;
  /** Why ffmpeg could not be started, or null if it started. */
  readonly launchError: string | null;
}

export interface Ffmpeg {
  readonly pid: number | undefined;
  readonly output: Readable | null;
  /** Lets ffmpeg finish its output, so that viewers see an orderly end. The times count from this call. */
  quit(patience: { interruptAfterMs?: number; killAfterMs: number }): void;
  interrupt(patience: { killAfterMs: number }): void;
  kill(): void;
}

/** How long ffmpeg's last messages may take after its process has ended. */
const LAST_LINES_MS = 1000;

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
      // Node also raises `error` when a signal could not be delivered. Only a failed start leaves no process id.
      if (child?.pid === undefined) failLaunch(error);
    });
    child.once('exit', (code, signal) => {
      void Promise.race([lastLine, sleep(LAST_LINES_MS)]).then(() =>
        onExit({ code, signal: signal ?? sentSignal, launchError: null }),
      );
    });
    letGo(child);
  } catch (error) {
    // Node reports most failed starts with the event `error`, but throws for some, such as a damaged program file.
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

/** Resolves after the last line. */
async function readLines({ stderr }: ChildProcess, onLine: (line: string) => void): Promise<void> {
  if (!stderr) return;
  const lines = createLineSplitter(onLine);
  stderr.setEncoding('utf8').on('data', (text: string) => lines.write(text));
  await new Promise((resolve) => stderr.once('close', resolve));
  lines.end();
}

/** Lets this process end while ffmpeg still runs. Errors of the pipes only mean that ffmpeg has ended. */
function letGo(child: ChildProcess): void {
  child.unref();
  for (const pipe of [child.stdin, child.stdout, child.stderr]) {
    pipe?.on('error', () => {});
    if (pipe instanceof Socket) pipe.unref();
  }
}
