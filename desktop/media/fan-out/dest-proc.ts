/** Keeps one destination supplied with the program: one ffmpeg at a time, started again whenever it ends. */
import type { EventEmitter } from 'node:events';
import type { CloudRelayConfig } from '#protocol/cloud-relay.ts';
import type { DestinationStatus } from '#protocol/streaming-snapshot.ts';
import type { AudioPlan } from '#shared/audio/audio-plan.ts';
import type { DestinationKey, DestinationRecord } from '#shared/streaming/destination.ts';
import type { FfmpegProgress } from './ffmpeg-progress.ts';

/** A destination with all that the fan-out found out about it. */
export interface ResolvedDestination extends DestinationRecord {
  readonly resolvedKey: DestinationKey;
  readonly audioPlan?: AudioPlan;
  /** The local copy in this destination's own size or codec; none reads the program itself. */
  readonly renditionSourceUrl?: string;
}

/** What can be sent right now; read afresh each time an ffmpeg starts. */
export interface ProgramSource {
  /** The program on the local ingest. */
  readonly sourceUrl: string;
  /** The delay stage's republish of it. */
  readonly delayedSourceUrl: string | null;
  /** Local sources of the canvases beside the main one, by canvas id. */
  readonly canvasSources: ReadonlyMap<string, string>;
  /** The RERUDUDI_DESKTOP_MULTITRACK flag. */
  readonly multitrack: boolean;
  readonly multitrackActive: boolean;
  readonly audioTrackCount: number;
  readonly cloudRelay: CloudRelayConfig;
  /** The relay being forwarded to. */
  readonly cloudHost: string | null;
}

export interface DestExit {
  code: number | null;
  signal: NodeJS.Signals | null;
  /** We ended it ourselves; nothing is wrong with the destination. */
  intentional: boolean;
}

export interface DestWorld {
  source(): ProgramSource | null;
}

export declare class DestProc extends EventEmitter<{ change: []; exit: [DestExit] }> {
  constructor(destination: ResolvedDestination, world: DestWorld);
  readonly destination: ResolvedDestination;
  status: DestinationStatus;
  lastError: string | null;
  lastProgress: FfmpegProgress | null;
  startedAt: number | null;
  get isRunning(): boolean;
  get isWaitingToRetry(): boolean;
  get isStopped(): boolean;
  spawn(): void;
  stop(): void;
  vetoRetry(): void;
}
