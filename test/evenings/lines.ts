/**
 * Slows down the lines to platforms and relays. The app must tell the streamer when a platform gets the broadcast too
 * late, and only then.
 */
import { steadyNow } from '#platform/os/steady-clock.ts';
import type { StatusEvent } from '#protocol/streaming-snapshot.ts';
import type { Random } from '#shared/testing/random.ts';
import type { PaperFfmpeg } from './paper-ffmpeg.ts';
import type { Events } from './play-events.ts';
import { FRAME_MS } from './sources.ts';
import { HANG_MS, PLATFORMS, RELAYS, type Stage } from './stage.ts';

/** If a platform gets the broadcast this late, the app has to warn the streamer. */
const LATE_MS = 12_000;
/** If a platform gets the broadcast no later than this, the app has to take its warning back. */
const IN_TIME_MS = 1000;
/** How long the app may take to warn the streamer. Each of its two processes can hang once in that time. */
const TOLD_MS = 4000 + 2 * HANG_MS;
/** For how long a platform must have got the broadcast in time before the app takes its warning back. */
const PROVEN_MS = 11_000;

export function lineEvents(random: Random, { serverOf }: Stage): Events {
  const hosts = [...PLATFORMS, ...RELAYS] as const;
  return {
    'a line narrows': [2, () => void (serverOf(random.pick(hosts)).linePace = random.pick([0.25, 0.5, 0.9]))],
    'every line is wide': [2, () => hosts.forEach((host) => (serverOf(host).linePace = Infinity))],
  };
}

export class LineWatch {
  #told: StatusEvent['destinations'] = [];
  /** For how long each ffmpeg has been sending too late or in time without a break. */
  readonly #behind = new WeakMap<PaperFfmpeg, { readonly lateMs: number; readonly inTimeMs: number }>();

  #lookedAt = steadyNow();
  #hasSlept = false;

  constructor(private readonly stage: Stage) {}

  take({ destinations }: StatusEvent): void {
    this.#told = destinations;
  }

  check(): string | undefined {
    this.#hasSlept = steadyNow() - this.#lookedAt > 2 * FRAME_MS;
    this.#lookedAt = steadyNow();
    for (const ffmpeg of this.stage.pc.ffmpegs) {
      const row = this.#told.find(({ serverUrl }) => ffmpeg.target.startsWith(`${serverUrl}/`));
      if (!row || ffmpeg.isPull || !ffmpeg.owner.isAlive) continue;
      const wrong = this.#judge(ffmpeg, row.lastError?.includes('see you late') === true);
      if (wrong) return `${row.serverUrl} ${wrong}`;
    }
    return undefined;
  }

  #judge(ffmpeg: PaperFfmpeg, isTold: boolean): string | undefined {
    // After the PC has slept, the app may not know how far an ffmpeg is behind. Until the ffmpeg has caught up, a
    // missing warning is no fault.
    const unknown = { lateMs: this.#hasSlept ? -Infinity : 0, inTimeMs: 0 };
    const before = (this.#hasSlept ? undefined : this.#behind.get(ffmpeg)) ?? unknown;
    const lateMs = ffmpeg.lagMs >= LATE_MS ? before.lateMs + FRAME_MS : 0;
    const inTimeMs = ffmpeg.lagMs <= IN_TIME_MS ? before.inTimeMs + FRAME_MS : 0;
    this.#behind.set(ffmpeg, { lateMs, inTimeMs });
    if (!isTold && lateMs > TOLD_MS) return `is ${ffmpeg.lagMs} ms behind, but isn't reported as late`;
    if (isTold && inTimeMs > PROVEN_MS + TOLD_MS) return 'is reported as late, though it gets everything in time';
    return undefined;
  }
}
