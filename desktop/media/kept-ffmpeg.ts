/** Keeps an ffmpeg running beside the broadcast: whenever it ends, the next one is started, until `stop`. */
import { startFfmpeg, type Ffmpeg, type FfmpegExit, type StartFfmpeg } from '#platform/os/ffmpeg.ts';

const RETRY_MS = 1500;
const LAUNCH_RETRY_MS = 2000;
const KILL_AFTER_MS = 800;

export interface KeptFfmpegOptions {
  /** Prefix of the log lines. */
  readonly name: string;
  readonly args: readonly string[];
  /** Runs ffmpeg at a lower priority, which leaves the processor to the broadcast. */
  readonly isBackground?: boolean;
  readonly onLine?: (line: string) => void;
  /** May return the pause before the next start, in ms. Not called any more after `stop`. */
  readonly onExit?: (exit: FfmpegExit, ranMs: number) => number | undefined;
  /** Called after `stop`, once no ffmpeg runs any more. */
  readonly onGone?: () => void;
  readonly startFfmpeg?: StartFfmpeg | undefined;
}

export class KeptFfmpeg {
  #ffmpeg: Ffmpeg | undefined;
  #startedAt = 0;
  #retry: NodeJS.Timeout | undefined;
  #isStopped = false;
  #isTroubleTold = false;

  constructor(private readonly options: KeptFfmpegOptions) {
    this.#start();
  }

  /** Running time of the current ffmpeg; 0 while none runs. */
  get runningMs(): number {
    return this.#ffmpeg ? performance.now() - this.#startedAt : 0;
  }

  /** Ends ffmpeg for good, with a moment to end its output in order. */
  stop(): void {
    this.#isStopped = true;
    clearTimeout(this.#retry);
    if (this.#ffmpeg) this.#ffmpeg.quit({ killAfterMs: KILL_AFTER_MS });
    else this.options.onGone?.();
  }

  /** Kills an ffmpeg that got stuck. The next ffmpeg follows. */
  replace(): void {
    this.#ffmpeg?.kill();
  }

  #start(): void {
    const { args, isBackground, onLine, startFfmpeg: start = startFfmpeg } = this.options;
    this.#startedAt = performance.now();
    this.#ffmpeg = start({ args, isBackground, onLine, onExit: (exit) => this.#onExit(exit) });
  }

  #onExit(exit: FfmpegExit): void {
    const ranMs = this.runningMs;
    this.#ffmpeg = undefined;
    if (this.#isStopped) {
      this.options.onGone?.();
      return;
    }
    if (exit.launchError !== null && !this.#isTroubleTold) {
      console.warn(`[${this.options.name}] ffmpeg launch error: ${exit.launchError}`);
      this.#isTroubleTold = true;
    }
    const retryMs = this.options.onExit?.(exit, ranMs) ?? (exit.launchError === null ? RETRY_MS : LAUNCH_RETRY_MS);
    this.#retry = setTimeout(() => this.#start(), retryMs).unref();
  }
}
