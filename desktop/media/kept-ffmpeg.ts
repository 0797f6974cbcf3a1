/** An ffmpeg beside the broadcast. Whenever it ends, a new ffmpeg starts, until `stop` is called. */
import { startFfmpeg, type Ffmpeg, type FfmpegExit, type StartFfmpeg } from '#platform/os/ffmpeg.ts';
import { createNews } from '#shared/news.ts';

const RETRY_MS = 1500;
const LAUNCH_RETRY_MS = 2000;
const KILL_AFTER_MS = 800;

export interface KeptFfmpegOptions {
  /** For the log. */
  readonly name: string;
  readonly args: readonly string[];
  /** Whether the broadcast gets the processor first. */
  readonly isBackground?: boolean;
  readonly onLine?: (line: string) => void;
  /** Not called after `stop`. May return how many milliseconds to wait before the next start. */
  readonly onExit?: (exit: FfmpegExit, ranMs: number) => number | undefined;
  /** Called after `stop`, as soon as ffmpeg has ended. */
  readonly onGone?: () => void;
  readonly startFfmpeg?: StartFfmpeg | undefined;
}

export class KeptFfmpeg {
  #ffmpeg: Ffmpeg | undefined;
  #startedAt = 0;
  #retry: NodeJS.Timeout | undefined;
  #isStopped = false;
  readonly #isNewTrouble = createNews<string>();

  constructor(private readonly options: KeptFfmpegOptions) {
    this.#start();
  }

  /** 0 while no ffmpeg runs. */
  get runningMs(): number {
    return this.#ffmpeg ? performance.now() - this.#startedAt : 0;
  }

  /** ffmpeg gets a moment to finish its output. */
  stop(): void {
    this.#isStopped = true;
    clearTimeout(this.#retry);
    if (this.#ffmpeg) this.#ffmpeg.quit({ killAfterMs: KILL_AFTER_MS });
    else this.options.onGone?.();
  }

  /** Kills an ffmpeg that is stuck, after which a new ffmpeg starts. */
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
    if (exit.launchError !== null && this.#isNewTrouble(exit.launchError)) {
      console.warn(`[${this.options.name}] ffmpeg launch error: ${exit.launchError}`);
    }
    const retryMs = this.options.onExit?.(exit, ranMs) ?? (exit.launchError === null ? RETRY_MS : LAUNCH_RETRY_MS);
    this.#retry = setTimeout(() => this.#start(), retryMs).unref();
  }
}
