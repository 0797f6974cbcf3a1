/** Fetches the phone's picture from the relay to this PC, and tries again until the picture is no longer wanted. */
import { startFfmpeg, type Ffmpeg, type FfmpegExit, type StartFfmpeg } from '#platform/os/ffmpeg.ts';
import { forOwnPublisher } from '#platform/rtmp/index.ts';
import { forLiveCopy } from '../live-copy.ts';

const RETRY_MS = 2000;
const GUARD_CHECK_MS = 3000;
/** How soon the phone makes way for the studio, whose picture arrives at the same address. */
const YIELD_CHECK_MS = 100;
const KILL_AFTER_MS = 800;

export interface RelayPullOptions {
  /** For the log. */
  readonly name: 'irl-puller' | 'irl-health';
  readonly rtmpListenPort: number;
  /** Where the phone's picture arrives on the app's own RTMP server. */
  readonly destPath: string;
  /** The phone's picture must not interrupt the studio or OBS. */
  readonly mayPull?: () => boolean;
  /**
   * If viewers can get the stream, the log tells whenever the phone isn't live, because a streamer who waits for the
   * phone's picture looks there for the reason.
   */
  readonly isForViewers: boolean;
  /** ffmpeg can't run, but the phone may still be sending. */
  readonly onCannotRun?: () => void;
  readonly startFfmpeg?: StartFfmpeg | undefined;
}

type Trouble = 'guard' | 'launch' | 'feed';

export class RelayPull {
  #relayUrl: string | undefined;
  #ffmpeg: Ffmpeg | undefined;
  #timer: NodeJS.Timeout | undefined;
  /** What is in the log already. A problem that lasts is written only once. */
  readonly #said = new Set<Trouble>();

  constructor(private readonly options: RelayPullOptions) {}

  get isWanted(): boolean {
    return this.#relayUrl !== undefined;
  }

  /** Returns false if the picture already comes from this address. */
  start(relayUrl: string): boolean {
    if (relayUrl === this.#relayUrl) return false;
    this.stop();
    this.#relayUrl = relayUrl;
    this.#said.clear();
    this.#pull(relayUrl);
    return true;
  }

  stop(): void {
    this.#relayUrl = undefined;
    clearTimeout(this.#timer);
    this.#ffmpeg?.quit({ killAfterMs: KILL_AFTER_MS });
    this.#ffmpeg = undefined;
  }

  #pull(relayUrl: string): void {
    const { name, rtmpListenPort, destPath, isForViewers, startFfmpeg: start = startFfmpeg } = this.options;
    if (!this.#mayPull) {
      this.#sayOnce('guard', `[${name}] guard active (Studio/plain broadcast) — idling`);
      this.#pullIn(GUARD_CHECK_MS, relayUrl);
      return;
    }
    this.#said.delete('guard');
    let isConnected = false;
    let lastLine = '';
    const ffmpeg = start({
      args: forLiveCopy(pullArgsTo(relayUrl, rtmpListenPort, destPath)),
      secrets: [keyOf(relayUrl)],
      onLine(line) {
        isConnected ||= line.includes('Input #0') || line.includes('Stream #');
        lastLine = line;
        // ffmpeg copies only the tracks that the stream had at first. When the phone turns on its camera or its
        // microphone later, a new ffmpeg has to start.
        if (isForViewers && /\] New (?:video|audio) stream /.test(line)) ffmpeg.quit({ killAfterMs: KILL_AFTER_MS });
      },
      onExit: (exit) => {
        if (this.#ffmpeg !== ffmpeg) return;
        this.#ffmpeg = undefined;
        if (isConnected) this.#said.delete('feed');
        // Nothing is wrong if the app itself has ended ffmpeg to make way for the studio.
        else if (this.#mayPull) this.#sayWhyNot(relayUrl, exit, lastLine);
        // An ffmpeg that has printed nothing, not even its name, never really ran. For example, Windows ends ffmpeg at
        // once when memory is short.
        if (lastLine === '') this.options.onCannotRun?.();
        this.#pullIn(RETRY_MS, relayUrl);
      },
    });
    this.#ffmpeg = ffmpeg;
    this.#yieldWhenInTheWay(ffmpeg);
  }

  get #mayPull(): boolean {
    return this.options.mayPull?.() !== false;
  }

  #pullIn(delayMs: number, relayUrl: string): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.#pull(relayUrl), delayMs).unref();
  }

  /** The studio sends its picture to the same address as this ffmpeg. */
  #yieldWhenInTheWay(ffmpeg: Ffmpeg): void {
    this.#timer = setTimeout(() => {
      if (this.#mayPull) this.#yieldWhenInTheWay(ffmpeg);
      else ffmpeg.quit({ killAfterMs: KILL_AFTER_MS });
    }, YIELD_CHECK_MS).unref();
  }

  #sayWhyNot(relayUrl: string, { code, signal, launchError }: FfmpegExit, lastLine: string): void {
    const { name, isForViewers } = this.options;
    if (launchError !== null) {
      this.#sayOnce('launch', `[${name}] ffmpeg launch error: ${launchError}`);
    } else if (isForViewers) {
      const reason = `(code=${code} sig=${signal})${lastLine && ` — ${lastLine}`}`;
      this.#sayOnce('feed', `[${name}] no feed yet at ${relayHost(relayUrl)} ${reason} — retrying silently`);
    }
  }

  #sayOnce(trouble: Trouble, line: string): void {
    if (!this.#said.has(trouble)) console.log(line);
    this.#said.add(trouble);
  }
}

/** If the relay falls silent, ffmpeg gives up after 5 to 15 seconds, because it may wait five seconds several times. */
export function pullArgsTo(relayUrl: string, rtmpListenPort: number, destPath: string): string[] {
  const destination = forOwnPublisher(`rtmp://127.0.0.1:${rtmpListenPort}${destPath}`);
  return ['-rw_timeout', '5000000', '-i', relayUrl, '-c', 'copy', '-f', 'flv', destination];
}

/** The rest of the address contains the streamer's secret key, which must not get into the log. */
export function relayHost(url: string): string {
  return URL.canParse(url) ? new URL(url).host : 'the relay';
}

function keyOf(url: string): string {
  return url.slice(url.lastIndexOf('/') + 1);
}
