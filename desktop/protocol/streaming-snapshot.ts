/** The media process's whole state as one record, sent with every change. */
import type { DelayState } from '#shared/irl/delay-pipe.ts';
import type { DrainNotice } from '#shared/irl/drain-notice.ts';
import type { SwitchEvent } from '#shared/irl/irl-session.ts';
import type { CloudRelayConfig } from '#shared/streaming/cloud-relay.ts';

export type EngineState = 'stopped' | 'listening' | 'live';
export type FallbackState = 'normal' | 'cloud-failover' | 'local-fallback' | 'recovering';
export type DestinationStatus = 'starting' | 'active' | 'errored' | 'stopped';

export interface DestinationRow {
  id: string | number;
  platform: string;
  label: string;
  serverUrl: string;
  status: DestinationStatus;
  startedAt: number | null;
  bytes: number;
  /** kbit/s as ffmpeg prints it. */
  bitrate: string | null;
  fps: string | null;
  drops: number;
  sourceBitrateKbps: number | null;
  lastError: string | null;
}

export interface SkippedDestination {
  id: string | number;
  platform: string;
  label: string;
  reason: string;
}

/** Over all destinations: the greatest rates stand for the program, bytes and drops are sums. */
export interface ProgressTotals {
  time: string | null;
  bitrate: string | null;
  fps: string | null;
  speed: string | null;
  bytes: number;
  drops: number;
  at: number;
}

export interface BroadcastSummary {
  endedAt: number;
  startedAt: number;
  durationMs: number;
  totalBytes: number;
  dests: readonly SummaryRow[];
  failoverCount: number;
  recoveryCount: number;
  cloudUptimeMs: number;
  cloudUptimePct: number;
  endReason: BroadcastEndReason;
}

export type BroadcastEndReason = 'publisher_done' | 'manual_stop' | 'user_stop' | 'studio_ended';

export interface SummaryRow {
  platform: string;
  label: string;
  totalBytes: number;
  peakKbps: number;
  dropFrames: number;
  fps: number;
  errorCount: number;
  lastError: string | null;
}

/** What the main process must know at once, without asking the media process. */
export interface ShadowState {
  /** The engine's own state; `effectiveState` reads "listening" after the streamer's Stop. */
  state: EngineState;
  effectiveState: EngineState;
  /** Without its keys: this record reaches windows. */
  cloudRelay: CloudRelayConfig;
  activeStreamPath: string | null;
  runsLocalSwitcher: boolean;
  irlWanted: boolean;
  delayDraining: boolean;
  /** Go Live stands. */
  isGoLiveOrdered: boolean;
  /** The streamer's own OBS publishes, or will in a moment, and has been taken off air. */
  isOwnObsStopped: boolean;
}

export interface StreamingSnapshot {
  state: EngineState;
  userRequestedStop: boolean;
  listenAddress: string;
  streamKey: string;
  destinations: readonly DestinationRow[];
  skippedDestinations: readonly SkippedDestination[];
  lastError: string | null;
  lastProgress: ProgressTotals | null;
  delay: DelayState | null;
  delayDrain: DrainNotice | null;
  fallbackState: FallbackState;
  activeCloudHost: string | null;
  preferredCloudHost: string | null;
  failedHosts: readonly string[];
  lastSummary: BroadcastSummary | null;
  _shadow: ShadowState;
}

/** Why a status was sent, with what belongs to that reason. */
export type StatusMeta =
  | {
      reason:
        | 'listening'
        | 'listener-error'
        | 'stopped'
        | 'studio-armed'
        | 'donePublish'
        | 'fanout-error'
        | 'fanout-start'
        | 'progress'
        | 'user_stop'
        | 'studio-ended'
        | 'mode-flip-1b-idle'
        | 'summary-enriched'
        | 'summary-cleared'
        | 'delay'
        | 'delay-drain'
        | 'delay-draining'
        | 'delay-drained'
        | 'delay-cut';
    }
  | { reason: 'bind-failed'; errno?: string }
  | { reason: 'rejected'; reject: { app: string | undefined; key: string | undefined; sessionId: string } }
  | { reason: 'fanout-exit'; code: number | null; signal: string | null }
  | { reason: 'rendition-transcode-failing'; renditionError: string }
  | { reason: 'irl-switch'; irl: SwitchEvent };

export type StatusEvent = StreamingSnapshot & { meta: StatusMeta };
