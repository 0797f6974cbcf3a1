/** Fetches the phone's picture from the relay to this PC, and tries again until the picture is no longer wanted. */
import { startFfmpeg, type Ffmpeg, type FfmpegExit, type StartFfmpeg } from '#platform/os/ffmpeg.ts';
import { forOwnPublisher } from '#platform/rtmp/index.ts';
import { forLiveOutput } from '../live-output.ts';

const RETRY_MS = 2000;
const GUARD_CHECK_MS = 3000;
/**
 * How often the app checks whether the studio has started. Once the studio runs, the app must stop fetching the phone's
 * picture, because both pictures would arrive at the same address.
 */
const YIELD_CHECK_MS = 100;
const KILL_AFTER_MS = 800;

export interface RelayPullOptions {
  /** The name with which the log lines begin. */
  readonly name: 'irl-puller' | 'irl-health';
  readonly rtmpListenPort: number;
  /** The path on the app's own RTMP server at which the phone's picture arrives. */
  readonly destPath: string;
  /**
   * Tells whether the app may fetch the phone's picture now. The phone's picture must not interrupt the studio or OBS.
   */
  readonly mayPull?: () => boolean;
  /**
   * Whether viewers can get the fetched stream. If so, the app notes in its log whenever the phone isn't live, because
   * a streamer who waits for the phone's picture looks there for the reason.
   */
  readonly isForViewers: boolean;
  /** Called when ffmpeg, which fetches the phone's stream, can't run. The phone may still be sending. */
  readonly onCannotRun?: () => void;
  readonly startFfmpeg?: StartFfmpeg | undefined;
}

type Trouble = 'guard' | 'launch' | 'feed';

export class RelayPull {
  #relayUrl: string | undefined;
  #ffmpeg: Ffmpeg | undefined;
  #timer: NodeJS.Timeout | undefined;
  /** The problems that are already in the log. A problem that lasts is written only once. */
  readonly #said = new Set<Trouble>();

  constructor(private readonly options: RelayPullOptions) {}

  get isWanted(): boolean {
    return this.#relayUrl !== undefined;
  }

  /**
   * Begins to fetch the phone's picture from this address and returns true. Returns false if the picture already comes
   * from this address.
   */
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
      args: forLiveOutput(pullArgsTo(relayUrl, rtmpListenPort, destPath)),
      secrets: [keyOf(relayUrl)],
      onLine(line) {
        isConnected ||= line.includes('Input #0') || line.includes('Stream #');
        lastLine = line;
        // ffmpeg copies only the tracks that the phone's stream had at first. If the phone turns on its camera or its
        // microphone later, the app restarts ffmpeg, so that viewers get the new track.
        if (isForViewers && /\] New (?:video|audio) stream /.test(line)) ffmpeg.quit({ killAfterMs: KILL_AFTER_MS });
      },
      onExit: (exit) => {
        if (this.#ffmpeg !== ffmpeg) return;
        this.#ffmpeg = undefined;
        if (isConnected) this.#said.delete('feed');
        // Writes to the log why the phone's picture can't be fetched. Nothing is wrong if the app itself has ended
        // ffmpeg to make way for the studio.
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

  /**
   * Stops ffmpeg as soon as the studio has started, because the studio sends its picture to the same address to which
   * ffmpeg sends the phone's picture.
   */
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

/**
 * Builds the ffmpeg arguments that fetch the phone's picture. ffmpeg gives up if the relay sends nothing for five
 * seconds.
 */
export function pullArgsTo(relayUrl: string, rtmpListenPort: number, destPath: string): string[] {
  const destination = forOwnPublisher(`rtmp://127.0.0.1:${rtmpListenPort}${destPath}`);
  return ['-rw_timeout', '5000000', '-i', relayUrl, '-c', 'copy', '-f', 'flv', destination];
}

/** Returns the part of an address that may be written to the log. The rest contains the streamer's secret key. */
export function relayHost(url: string): string {
  return URL.canParse(url) ? new URL(url).host : 'the relay';
}

function keyOf(url: string): string {
  return url.slice(url.lastIndexOf('/') + 1);
}
