/** Pulls the phone's picture back from the cloud relay into the local ingest, and tries again for as long as it is wanted. */
import { startFfmpeg, type Ffmpeg } from '#platform/os/ffmpeg.ts';

const RETRY_MS = 2000;
const IDLE_CHECK_MS = 3000;
const KILL_AFTER_MS = 800;

export interface RelayPullOptions {
  /** Begins its log lines. */
  readonly name: 'irl-puller' | 'irl-health';
  readonly rtmpListenPort: number;
  /** Where on the local ingest the picture arrives. */
  readonly destPath: '/irl/A' | '/irl/Ahealth';
  /** False while the phone's picture would be in the way of something else. */
  readonly mayPull?: () => boolean;
}

export class RelayPull {
  #relayUrl: string | undefined;
  #ffmpeg: Ffmpeg | undefined;
  #timer: NodeJS.Timeout | undefined;
  /** What doesn't change is said once. */
  #hasSaidIdle = false;
  #hasSaidNoFeed = false;

  constructor(private readonly options: RelayPullOptions) {}

  get isWanted(): boolean {
    return this.#relayUrl !== undefined;
  }

  /** Replaces a pull that runs. */
  start(relayUrl: string): void {
    this.stop();
    this.#relayUrl = relayUrl;
    this.#hasSaidIdle = false;
    this.#hasSaidNoFeed = false;
    const { name, destPath } = this.options;
    // The rest of the address is the streamer's key.
    console.log(`[${name}] armed → ${hostOf(relayUrl)} (pull into ${destPath})`);
    this.#pull();
  }

  stop(): void {
    this.#relayUrl = undefined;
    clearTimeout(this.#timer);
    this.#ffmpeg?.quit({ killAfterMs: KILL_AFTER_MS });
    this.#ffmpeg = undefined;
  }

  #pull(): void {
    const { name, rtmpListenPort, destPath, mayPull } = this.options;
    const relayUrl = this.#relayUrl;
    if (relayUrl === undefined) return;
    if (mayPull?.() === false) {
      if (!this.#hasSaidIdle) console.log(`[${name}] guard active (Studio/plain broadcast) — idling`);
      this.#hasSaidIdle = true;
      this.#tryAgain(IDLE_CHECK_MS);
      return;
    }
    this.#hasSaidIdle = false;
    let isConnected = false;
    let lastLine = '';
    const ffmpeg = startFfmpeg({
      args: pullArgsTo(relayUrl, rtmpListenPort, destPath),
      secrets: [keyOf(relayUrl)],
      onLine(line) {
        isConnected ||= line.includes('Input #0') || line.includes('Stream #');
        lastLine = line;
      },
      onExit: ({ code, signal, launchError }) => {
        if (this.#ffmpeg !== ffmpeg) return;
        this.#ffmpeg = undefined;
        if (!isConnected && !this.#hasSaidNoFeed) {
          const reason = launchError ?? `code=${code} sig=${signal}`;
          const details = lastLine && ` — ${lastLine}`;
          console.log(`[${name}] no feed yet at ${hostOf(relayUrl)} (${reason})${details} — retrying silently`);
        }
        this.#hasSaidNoFeed = !isConnected;
        this.#tryAgain(RETRY_MS);
      },
    });
    this.#ffmpeg = ffmpeg;
  }

  #tryAgain(delayMs: number): void {
    this.#timer = setTimeout(() => this.#pull(), delayMs).unref();
  }
}

/** A read that stalls for 5 s ends the process. */
export function pullArgsTo(relayUrl: string, rtmpListenPort: number, destPath: string): string[] {
  const destination = `rtmp://127.0.0.1:${rtmpListenPort}${destPath}`;
  return ['-rw_timeout', '5000000', '-i', relayUrl, '-c', 'copy', '-f', 'flv', destination];
}

function hostOf(url: string): string {
  return URL.canParse(url) ? new URL(url).host : 'the relay';
}

function keyOf(url: string): string {
  return url.slice(url.lastIndexOf('/') + 1);
}
