/**
 * Sends the program out: one ffmpeg for each destination, or one forward to the cloud relay. Watches over all of them
 * and knows whether anything is, or soon will be, on air.
 */
import type { SkippedDestination, StatusMeta } from '#protocol/streaming-snapshot.ts';
import type { AudioMatrixConfig } from '#shared/audio/audio-matrix.ts';
import { errorText } from '#shared/error-text.ts';
import type { SwitcherMode } from '#shared/irl/switcher-mode.ts';
import type { DestinationKey, DestinationRecord, ResolvedDestination } from '#shared/streaming/destination.ts';
import type { Parts, RelayTarget } from '../engine/parts.ts';
import { DestProc, type DestExit, type DestWorld } from './dest-proc.ts';
import { planDestinations, type DestinationPlan } from './destination-plan.ts';
import { readProgramSize } from './program-size.ts';
import { retryDelayMs } from './retry-delay.ts';

const RESTART_DELAY_MS = 300;

const CLOUD_STUDIO_MISSING: DestinationPlan = {
  outcome: 'failed',
  message: 'Your cloud studio is not ready. Trying again.',
  canRetry: true,
  skipped: [],
};

export interface FanOutWorld extends DestWorld {
  readonly parts: Pick<Parts, 'switcher' | 'relay' | 'renditions' | 'session' | 'previews'>;
  readonly fetchKeys: (idOrList: string | number) => Promise<DestinationRecord[] | DestinationKey | null>;
  /** For the log. */
  readonly mode: () => SwitcherMode;
  /** The path of the program, while the streamer wants it on air. */
  readonly permittedPath: () => string | null;
  readonly audioMatrix: () => AudioMatrixConfig | null;
  readonly emitStatus: (meta: StatusMeta) => void;
  /** Shown to the streamer until a start succeeds. */
  readonly setLastError: (message: string | null) => void;
  /** The last ffmpeg that was sending has ended. */
  readonly onAllEnded: () => void;
}

export class FanOut {
  #records: readonly DestProc[] = [];
  #skipped: readonly SkippedDestination[] = [];
  #isLive = false;
  /** Counts the starts; a start that waits for the service gives up once a later start or a stop has come. */
  #latestStart = 0;
  #isStarting = false;
  #failedStarts = 0;
  #startTimer: NodeJS.Timeout | undefined;
  /** Every destination has to end before the next start. */
  #isRestarting = false;

  constructor(private readonly world: FanOutWorld) {}

  /** An ffmpeg is sending, or has been in this broadcast and gets a successor. */
  get isLive(): boolean {
    return this.#isLive;
  }

  get records(): readonly DestProc[] {
    return this.#records;
  }

  get skipped(): readonly SkippedDestination[] {
    return this.#skipped;
  }

  /** Something is being sent, or will be without anybody asking again. */
  get isSending(): boolean {
    return this.#isStarting || this.#isRestarting || this.#startTimer !== undefined || this.#isSupplying;
  }

  /** A destination that isn't stopped always has its ffmpeg, or gets another one. */
  get #isSupplying(): boolean {
    return this.#records.some(({ isStopped }) => !isStopped);
  }

  /** Some ffmpeg still runs, if only to end its output. */
  get hasProcesses(): boolean {
    return this.#records.some(({ isRunning }) => isRunning);
  }

  /** Starts sending the program. Failures are reported as `lastError`. */
  async start(): Promise<void> {
    if (this.hasProcesses || this.#isSupplying) {
      // A platform refuses a second publish under the same key, so the first one has to end properly.
      this.restart('a new start');
      return;
    }
    const start = ++this.#latestStart;
    this.#cancelTimer();
    const path = this.world.permittedPath();
    console.log(`[streaming] _beginFanOut start path=${path ?? '-'} intent=${path !== null} mode=${this.world.mode()}`);
    const isPermitted = () => start === this.#latestStart && path !== null && this.world.permittedPath() === path;
    this.#isStarting = true;
    this.#records = [];
    this.#skipped = [];

    const plan = await this.#plan(isPermitted);
    if (start !== this.#latestStart) return;
    this.#isStarting = false;
    if (path === null || plan.outcome === 'withdrawn') {
      console.log('[streaming] fan-out not started: the broadcast is not permitted');
      this.#isLive = false;
      this.world.emitStatus({ reason: 'studio-armed' });
    } else if (plan.outcome === 'planned') {
      this.#launch(plan.destinations, plan.skipped, path);
    } else {
      this.#startFailed(plan);
    }
  }

  /** Ends every destination and starts afresh once the last one is gone. */
  restart(reason: string): void {
    this.#endAll(reason);
    this.#isRestarting = true;
    this.#startWhenAllEnded();
  }

  /** Ends everything that is sent. The records stay listed, "stopped", until the next start. */
  stopAll(reason: string): void {
    this.#endAll(reason);
    this.#isLive = false;
  }

  #endAll(reason: string): void {
    this.#latestStart++;
    this.#isStarting = false;
    this.#isRestarting = false;
    this.#cancelTimer();
    if (this.#records.length > 0) console.log(`[streaming] stopping ${this.#records.length} destination(s): ${reason}`);
    for (const record of this.#records) record.stop();
    this.world.parts.renditions.stopAll();
    this.#skipped = [];
  }

  async #plan(isPermitted: () => boolean): Promise<DestinationPlan> {
    if (!isPermitted()) return { outcome: 'withdrawn' };
    const { parts, fetchKeys, source, audioMatrix, publishAt } = this.world;
    const target = parts.relay.chooseTarget();
    if (target === 'hold') return CLOUD_STUDIO_MISSING;
    if (target) return { outcome: 'planned', destinations: [cloudForward(target)], skipped: [] };
    const program = source();
    if (!program) return { outcome: 'withdrawn' };
    const publish = publishAt(program.sourceUrl);
    try {
      return await planDestinations({
        fetchKeys,
        isPermitted,
        masterUrl: program.sourceUrl,
        canvas: parts.switcher.lockedCanvas(),
        readProgramSize: () => (publish ? readProgramSize(publish) : Promise.resolve(null)),
        canvasSources: program.canvasSources,
        audioMatrix: audioMatrix(),
        audioTrackCount: program.audioTrackCount,
        renditions: parts.renditions,
      });
    } catch (error) {
      // The main process could not be asked; it may be back in a moment.
      const message = errorText(error);
      return isPermitted() ? { outcome: 'failed', message, canRetry: true, skipped: [] } : { outcome: 'withdrawn' };
    }
  }

  #launch(destinations: readonly ResolvedDestination[], skipped: readonly SkippedDestination[], path: string): void {
    const { parts, source, setLastError, emitStatus } = this.world;
    this.#failedStarts = 0;
    this.#skipped = skipped;
    parts.session.fanOutStarted(path);
    this.#records = destinations.map((destination) => {
      const record = new DestProc(destination, this.world);
      record.on('change', () => emitStatus({ reason: this.#goesLive() ? 'fanout-start' : 'progress' }));
      record.on('exit', (exit) => this.#onExit(record, exit));
      return record;
    });
    setLastError(null);
    for (const record of this.#records) record.spawn();
    const program = source();
    if (program) parts.previews.start(program.sourceUrl);
    if (this.#isLive || this.#goesLive()) emitStatus({ reason: 'fanout-start' });
  }

  /** True for the first ffmpeg of a broadcast that runs. Until then the streamer reads why none does. */
  #goesLive(): boolean {
    if (this.#isLive || !this.#isSupplying) return false;
    this.#isLive = this.hasProcesses;
    const failed = this.#records.find(({ lastError }) => lastError !== null);
    this.world.setLastError(this.#isLive ? null : (failed?.lastError ?? null));
    return this.#isLive;
  }

  #startFailed({ message, canRetry, skipped }: Extract<DestinationPlan, { outcome: 'failed' }>): void {
    console.warn(`[streaming] fan-out could not start: ${message}`);
    this.#skipped = skipped;
    this.world.setLastError(message);
    // A broadcast whose relay failed comes back by itself.
    if (canRetry || this.world.parts.relay.fallbackState !== 'normal') {
      this.#startLater(retryDelayMs(this.#failedStarts));
      this.#failedStarts += 1;
    } else {
      this.#isLive = false;
    }
    this.world.emitStatus({ reason: 'fanout-error' });
  }

  #onExit(record: DestProc, { code, signal, intentional }: DestExit): void {
    const { parts, onAllEnded, emitStatus } = this.world;
    parts.session.destinationExited(record);
    const isForward = record.destination.platform === 'cloud-relay';
    if (this.#isRestarting) this.#startWhenAllEnded();
    // An ffmpeg that could not be launched says nothing about the relay.
    else if (isForward && !intentional && (code !== null || signal !== null)) this.#replaceRelay(record);
    if (!this.hasProcesses) onAllEnded();
    emitStatus({ reason: 'fanout-exit', code, signal });
  }

  /** The relay dropped the forward: another relay, or this PC, takes over instead of a retry. */
  #replaceRelay(forward: DestProc): void {
    forward.vetoRetry();
    this.#isStarting = true;
    const start = this.#latestStart;
    void this.world.parts.relay
      .forwardFailed()
      .catch((error: unknown) => console.warn(`[streaming] choosing another relay failed: ${errorText(error)}`))
      .then(() => (start === this.#latestStart ? this.start() : undefined));
  }

  #startWhenAllEnded(): void {
    if (this.hasProcesses) return;
    this.#isRestarting = false;
    console.log('[streaming] all dests stopped → restarting fan-out');
    this.#startLater(RESTART_DELAY_MS);
  }

  #startLater(delayMs: number): void {
    this.#cancelTimer();
    this.#startTimer = setTimeout(() => {
      this.#startTimer = undefined;
      void this.start();
    }, delayMs).unref();
  }

  #cancelTimer(): void {
    clearTimeout(this.#startTimer);
    this.#startTimer = undefined;
  }
}

function cloudForward({ hostname, region, port, key }: RelayTarget): ResolvedDestination {
  return {
    id: 'cloud',
    platform: 'cloud-relay',
    label: `Vesk ${region || 'cloud'} relay (${hostname})`,
    resolvedKey: { serverUrl: `rtmp://${hostname}:${port}/live`, streamKey: key },
  };
}
