/** All that the main process may ask of the streaming engine, and the engine of the main process. */
import type { AudioMatrixConfig } from '#shared/audio/audio-matrix.ts';
import type { DelayReply, DelayState, DelayVerdict } from '#shared/irl/delay-pipe.ts';
import type { CompositeCanvas } from '#shared/irl/source-switcher.ts';
import type { CloudRelayConfig } from '#shared/streaming/cloud-relay.ts';
import type { DestinationKey, DestinationRecord } from '#shared/streaming/destination.ts';
import type { RelayServer, RelaySessionSummary } from './cloud-relay.ts';
import type { Result } from './result.ts';
import type { StreamingSnapshot } from './streaming-snapshot.ts';

export interface SwitcherState {
  readonly sourcePriority?: readonly string[];
  readonly manualActive?: string | null;
  readonly autoPreemptOnRecovery?: boolean;
}

export interface StopFanOutOptions {
  /** Keeps a held studio program ready for the next Go Live. */
  readonly rehold?: boolean;
}

export type StartResult = { ok: true } | { ok: false; error: { code?: string; message: string } };

export interface DelayCardReply {
  readonly ok: true;
  readonly source: 'card' | 'builtin';
  readonly error: string;
  readonly countdown: boolean;
}

export interface DelayPreflight {
  readonly ok: boolean;
  readonly needBytes: number;
  readonly freeBytes: number | null;
  readonly message: string;
}

/** Orders that are never answered. */
export interface EngineCommands {
  setCloudRelayConfig(config: CloudRelayConfig | null): void;
  setReconnectCardConfig(reconnectCardEnabled?: boolean, reconnectGraceSec?: number): void;
  setBroadcastIntent(wanted: boolean): void;
  applySwitcherState(state: SwitcherState): void;
  forceEndDesktopIrl(): void;
  stop(): void;
  stopFanOutOnly(options?: StopFanOutOptions): void;
  clearLastSummary(): void;
  setStudioActive(active: boolean): void;
  setAudioMatrix(matrix: AudioMatrixConfig | null): void;
  setMultitrackSource(trackCount?: number): void;
  setCanvasSource(canvasId: string, sourceUrl: string): void;
  clearCanvasSource(canvasId: string): void;
  startHealthPull(relayStudioUrl: string): void;
  stopHealthPull(): void;
  startIrl(source: { relayStudioUrl: string }): void;
  stopIrl(): void;
  forgiveStall(stallMs: number): void;
  setDelayDrainOnStop(drainOnStop?: boolean): void;
}

/** Questions, each answered once. */
export interface EngineQueries {
  start(): StartResult;
  snapshot(): StreamingSnapshot;
  broadcastIntent(): boolean;
  fanoutAudioTrackCount(): number;
  liveSlots(): string[];
  activeSlot(): string | null;
  incompatibleSlots(): string[];
  incompatibleDetail(): { slot: string; width: number; height: number }[];
  lockedCanvas(): CompositeCanvas | null;
  activePlatforms(): string[];
  previewFlvUrl(): string | null;
  previewFramePath(): string;
  setPreviewTranscodeActive(active: boolean): Result;
  setDelay(seconds: number, options?: { jumpCutConfirmed?: boolean }): DelayVerdict;
  delayState(): DelayState;
  drainDelay(): DelayReply;
  cutDelay(): DelayReply;
  setDelayCard(spec: unknown): DelayCardReply;
  delayPreflight(targetSec: number): DelayPreflight;
}

/** Work that needs the signed-in session, the studio or the windows, which only the main process has. */
export interface HostCalls {
  /** "__list__" asks for the destination list, anything else for that destination's key. */
  fetchKeys(idOrList: string | number): DestinationRecord[] | DestinationKey | null;
  cloudPickServer(excludeHostnames: readonly string[]): RelayServer | null;
  cloudProbe(host: string, port: number): boolean;
  cloudFetchSummary(sessionId: string): RelaySessionSummary | null;
  irlGuard(): boolean;
  onStudioEnd(reason: string): void;
  onStudioBothDark(): void;
  onStudioActiveSource(slot: string): void;
}

/** Every name of `Table`, once: a name that is missing or foreign doesn't compile. */
function namesOf<Table>() {
  return <const Names extends readonly (keyof Table & string)[]>(
    names: Exclude<keyof Table, Names[number]> extends never ? Names : never,
  ): Names => Object.freeze(names) as Names;
}

export const FIRE_AND_FORGET = namesOf<EngineCommands>()([
  'setCloudRelayConfig',
  'setReconnectCardConfig',
  'setBroadcastIntent',
  'applySwitcherState',
  'forceEndDesktopIrl',
  'stop',
  'stopFanOutOnly',
  'clearLastSummary',
  'setStudioActive',
  'setAudioMatrix',
  'setMultitrackSource',
  'setCanvasSource',
  'clearCanvasSource',
  'startHealthPull',
  'stopHealthPull',
  'startIrl',
  'stopIrl',
  'forgiveStall',
  'setDelayDrainOnStop',
]);

export const REQUEST_REPLY = namesOf<EngineQueries>()([
  'start',
  'snapshot',
  'broadcastIntent',
  'fanoutAudioTrackCount',
  'liveSlots',
  'activeSlot',
  'incompatibleSlots',
  'incompatibleDetail',
  'lockedCanvas',
  'activePlatforms',
  'previewFlvUrl',
  'previewFramePath',
  'setPreviewTranscodeActive',
  'setDelay',
  'delayState',
  'drainDelay',
  'cutDelay',
  'setDelayCard',
  'delayPreflight',
]);

export const HOST_METHODS = namesOf<HostCalls>()([
  'fetchKeys',
  'cloudPickServer',
  'cloudProbe',
  'cloudFetchSummary',
  'irlGuard',
  'onStudioEnd',
  'onStudioBothDark',
  'onStudioActiveSource',
]);

type Answer<Method> = Method extends (...args: never[]) => infer Result ? Awaited<Result> : never;
type Arguments<Method> = Method extends (...args: infer Args) => unknown ? Args : never;

/** The same methods, answered later: how one process sees the other's. */
export type Remote<Table> = {
  [Name in keyof Table]: (...args: Arguments<Table[Name]>) => Promise<Answer<Table[Name]>>;
};

/** The same methods, answered now or later: how they may be implemented. */
export type Implemented<Table> = {
  [Name in keyof Table]: (...args: Arguments<Table[Name]>) => Answer<Table[Name]> | Promise<Answer<Table[Name]>>;
};

/** The streaming engine's surface, as the media process implements it. */
export type Engine = Implemented<EngineCommands> & Implemented<EngineQueries>;
