/**
 * The one door between the service's pages and the main process: every request a page can make, and every event that is
 * pushed to pages. The page's object `zorv`, the handlers' types and the check that no handler is missing follow from
 * here. Pages tell what this build can do by which members exist, so members are only ever added.
 */
import type { CloudRelayConfig } from '#shared/streaming/cloud-relay.ts';
import type { DelayReply, DelayState, DelayVerdict } from '#shared/irl/delay-pipe.ts';
import type { DrainNotice } from '#shared/irl/drain-notice.ts';
import type { ApiResult } from './api-result.ts';
import type {
  AdvancedState,
  AudioInput,
  BrowsedCollection,
  Canvas,
  Choice,
  DesktopState,
  GoLiveAnswer,
  GoLiveOptions,
  ItemRef,
  LiveFilter,
  LiveScene,
  LiveSceneItem,
  ManagedNotice,
  Result,
  SceneItemTransform,
  SourceSettings,
  StudioArmed,
} from './bridge-records.ts';
import { request, type HandlerOf, type MemberOf, type Tree } from './bridge-rows.ts';
import type { DelayCardReply, DelayPreflight, Outcome } from './engine-methods.ts';
import type { StatusEvent, StreamingSnapshot } from './streaming-snapshot.ts';

/** Each channel with the member that a page calls, and what of its arguments is sent. */
export const REQUESTS = {
  'app.version': request<() => string>('nothing'),
  'shell.openExternal': request<(url: string) => { ok: boolean }>('text'),
  'desktop.state': request<() => DesktopState>('nothing'),
  'streamerMode.open': request<() => Outcome>('nothing'),

  'golive.start': request<(options?: GoLiveOptions) => GoLiveAnswer>('record or {}'),
  'golive.stop': request<(options?: GoLiveOptions) => Outcome>('record or {}'),
  'cloudStudio.takeover': request<() => GoLiveAnswer>('nothing'),
  'cloudStudio.cancelGoLive': request<() => Outcome>('nothing'),
  'cloudRelay.setConfig': request<(status?: CloudRelayConfig | null) => { ok: true; ignored?: string }>('record'),
  'irl.start': request<() => Result<{ already?: true }>>('nothing'),
  'irl.stop': request<() => Outcome>('nothing'),

  'streaming.snapshot': request<() => StreamingSnapshot>('nothing'),
  'streaming.stopFanOut': request<() => Outcome>('nothing'),
  'streaming.clearSummary': request<() => Outcome>('nothing'),

  'delay.state': request<() => DelayState>('nothing'),
  'delay.set': request<(sec?: number, opts?: { jumpCutConfirmed?: boolean }) => DelayVerdict, ['sec', 'opts']>([
    'sec',
    'opts',
  ]),
  'delay.preflight': request<(sec?: number) => DelayPreflight, ['sec']>(['sec']),
  'delay.card': request<(spec?: unknown) => DelayCardReply, ['spec']>(['spec']),
  'delay.drain': request<() => DelayReply>('nothing'),
  'delay.cutNow': request<() => DelayReply>('nothing'),
  'delay.drainOnStop': request<(on?: boolean) => Outcome, ['on']>(['on']),

  'studio.start': request<() => StudioArmed>('nothing'),
  'studio.arm': request<() => StudioArmed>('nothing'),
  'studio.stop': request<() => Outcome>('nothing'),
  'studio.status': request<() => { active: boolean }>('nothing'),
  'studio.scenes': request<() => ApiResult>('nothing'),
  'studio.setScene': request<(scene: { id: number | string }) => Result<{ applied: boolean }>>('record'),
  'studio.applyScene':
    request<(scene: { id: number | string; activate?: boolean }) => Result<{ applied: boolean }>>('record'),
  'studio.setOverlay':
    request<(overlay: { id: number | string; sourceId: string; visible: boolean }) => Result<{ applied: boolean }>>(
      'record',
    ),
  'studio.previewFrame': request<() => string | null>('nothing'),
  'studio.previewFlvUrl': request<() => string | null>('nothing'),
  'studio.previewTranscode': request<(preview: { active: boolean }) => Outcome>('record'),
  'studio.previewPopout': request<() => Result<{ already?: true }>>('nothing'),
  'studio.virtualCam':
    request<(camera: { active: boolean }) => { ok: boolean; running: boolean; deviceLabel?: string }>('record'),
  'studio.portraitPreview': request<(preview: { active: boolean }) => Result<{ active: boolean }>>('record'),
  'studio.openAdvanced': request<() => Outcome>('nothing'),
  'studio.closeAdvanced': request<() => Outcome>('nothing'),
  'studio.getAdvancedState': request<() => AdvancedState>('nothing'),

  'obs.getSettings': request<() => Result<{ settings: unknown }>>('nothing'),
  'obs.setSettings':
    request<(settings: { video?: Omit<Canvas, 'bitrate'> }) => Result<{ settings: unknown; applying?: true }>>(
      'record',
    ),
  'obs.listAudioInputs': request<() => Result<{ inputs: readonly AudioInput[] }>>('nothing'),
  'obs.listVideoCaptureDevices': request<() => Result<{ devices: readonly Choice[] }>>('nothing'),
  'obs.managedScenes.status':
    request<
      () => Result<{ seeded: boolean; hasCollections: boolean; localCollections: unknown; studioRunning: boolean }>
    >('nothing'),
  'obs.managedScenes.reimport': request<() => Result<{ copied: unknown; activeName: string | null }>>('nothing'),
  'obs.overlay.scenes': request<
    () => Result<{
      via: 'live' | 'disk';
      scenes: readonly { name: string }[];
      canvas: { width: number; height: number };
    }>
  >('nothing'),
  'obs.overlay.add':
    request<
      (overlay: {
        kind?: string;
        sceneName: string;
        overlayToken: string;
        widgetId?: number | string;
        widgetType?: string;
        width?: number;
        height?: number;
      }) => Result<{ via: 'live' | 'disk'; action: string; inputName: string; sceneItemId?: number | null }>
    >('record'),
  'obs.placement.refresh': request<() => { ok: boolean; ran?: boolean; reason?: string; error?: string }>('nothing'),
  'obs.audio.musicCapture.ensure': request<(place?: { sceneName?: string }) => Result<{ action: string }>>('record'),
  'obs.audio.musicCapture.remove': request<() => Result<{ removed: boolean; inputName: string }>>('nothing'),
  'obs.audio.musicCapture.status': request<() => Result<{ supported: boolean; exists: boolean }>>('nothing'),
  'obs.audio.nowPlayingMonitor.ensure': request<(overlay: { token: string }) => Outcome>('record'),
  'obs.audio.nowPlayingMonitor.status':
    request<(overlay: { token: string }) => Result<{ studioRunning: boolean; exists: boolean }>>('record'),
  'obs.externalControl.get': request<
    () => Result<{
      host: string;
      port: number;
      password: string;
      studioRunning: boolean;
      /** The running studio was started with an older password. */
      pendingRestart: boolean;
    }>
  >('nothing'),
  'obs.externalControl.regenerate':
    request<() => Result<{ password: string; takesEffectNextStart: boolean }>>('nothing'),
  'obs.hotkeys.get': request<() => Result<{ active: boolean; hotkeys: readonly unknown[] }>>('nothing'),
  'obs.hotkeys.set':
    request<(hotkey: { sceneName: string; accelerator: string | null }) => Result<{ registered: boolean }>>('record'),

  'obs.live.inputKinds': request<() => Result<{ kinds: readonly Choice[] }>>('nothing'),
  'obs.live.programScene': request<() => Result<{ scene: string | null }>>('nothing'),
  'obs.live.sceneList':
    request<() => Result<{ scenes: readonly LiveScene[]; currentProgramSceneName: string | null }>>('nothing'),
  'obs.live.videoSettings': request<() => Result<{ baseWidth: number; baseHeight: number }>>('nothing'),
  'obs.live.setProgramScene': request<(scene: { sceneName: string }) => Outcome>('record'),
  'obs.live.sceneItems':
    request<(sceneName?: string) => Result<{ scene: string | null; items: readonly LiveSceneItem[] }>>('text'),
  'obs.live.inputs': request<() => Result<{ inputs: readonly AudioInput[] }>>('nothing'),
  'obs.live.addInput':
    request<
      (input: {
        sceneName?: string;
        inputKind: string;
        overrides?: object;
        name?: string;
      }) => Result<{ inputName: string; sceneItemId: number | null }>
    >('record'),
  'obs.live.inputSettings': request<(inputName: string) => Result<SourceSettings & { kind: string }>>('text'),
  'obs.live.inputDefaults': request<(inputKind: string) => Result<SourceSettings>>('text'),
  'obs.live.setInputSettings': request<(input: { inputName: string; settings: object }) => Outcome>('record'),
  'obs.live.getInputVolume': request<(inputName: string) => Result<{ mul: number; db: number }>>('text'),
  'obs.live.setInputVolume': request<(input: { inputName: string; mul: number }) => Outcome>('record'),
  'obs.live.getInputMute': request<(inputName: string) => Result<{ muted: boolean }>>('text'),
  'obs.live.setInputMute': request<(input: { inputName: string; muted: boolean }) => Outcome>('record'),
  'obs.live.propertyItems':
    request<(property: { inputName: string; propertyName: string }) => Result<{ items: readonly Choice[] }>>('record'),
  'obs.live.filterKinds': request<() => Result<{ kinds: readonly Choice[] }>>('nothing'),
  'obs.live.sourceFilters': request<(inputName: string) => Result<{ filters: readonly LiveFilter[] }>>('text'),
  'obs.live.filterDefaults': request<(kind: string) => Result<SourceSettings>>('text'),
  'obs.live.addFilter':
    request<
      (filter: { inputName: string; kind: string; name?: string; settings?: object }) => Result<{ filterName: string }>
    >('record'),
  'obs.live.filter': request<
    (inputName: string, filterName: string) => Result<SourceSettings & Omit<LiveFilter, 'name'>>,
    ['inputName', 'filterName']
  >(['inputName', 'filterName']),
  'obs.live.setFilterSettings':
    request<(filter: { inputName: string; filterName: string; settings: object }) => Outcome>('record'),
  'obs.live.setFilterEnabled':
    request<(filter: { inputName: string; filterName: string; enabled: boolean }) => Outcome>('record'),
  'obs.live.removeFilter': request<(filter: { inputName: string; filterName: string }) => Outcome>('record'),
  'obs.live.setFilterIndex':
    request<(filter: { inputName: string; filterName: string; index: number }) => Outcome>('record'),
  'obs.live.sceneItemTransform': request<(item: ItemRef) => Result<{ transform: SceneItemTransform }>>('record'),
  'obs.live.setSceneItemTransform':
    request<(item: ItemRef & { transform: Partial<SceneItemTransform> }) => Outcome>('record'),
  'obs.live.setSceneItemEnabled': request<(item: ItemRef & { enabled: boolean }) => Outcome>('record'),
  'obs.live.setSceneItemLocked': request<(item: ItemRef & { locked: boolean }) => Outcome>('record'),
  'obs.live.setSceneItemIndex': request<(item: ItemRef & { index: number }) => Outcome>('record'),
  'obs.live.duplicateSceneItem': request<(item: ItemRef) => Result<{ sceneItemId: number | null }>>('record'),
  'obs.live.removeSceneItem': request<(item: ItemRef) => Outcome>('record'),
  'obs.live.screenshot':
    request<
      (picture: {
        name?: string;
        format?: string;
        width?: number;
        height?: number;
        quality?: number;
      }) => Result<{ dataUri: string }>
    >('record'),
  'obs.live.stats': request<() => Result<{ stats: object }>>('nothing'),

  'streamingSoftware.detect': request<() => unknown>('nothing'),
  'streamingSoftware.configureObs': request<() => Outcome>('nothing'),
  'streamingSoftware.configureStreamlabs': request<() => Outcome>('nothing'),
  'streamingSoftware.checkObs': request<(canvas?: Canvas) => Result<{ profile: string }>>('record'),
  'streamingSoftware.applyObsOutput': request<(canvas?: Canvas) => Result<{ profile: string }>>('record'),
  'streamingSoftware.rollbackObs': request<() => Outcome>('nothing'),
  'streamingSoftware.obsRunning': request<() => { running: boolean }>('nothing'),
  'streamingSoftware.restartObs': request<() => Result<{ relaunched: boolean }>>('nothing'),

  'obsImport.status':
    request<() => Result<{ offered: boolean; autoDir: string | null; collectionsFound: number }>>('nothing'),
  'obsImport.markOffered': request<() => Outcome>('nothing'),
  'obsImport.pickScenesDir':
    request<() => Result<{ dir: string; collections: readonly BrowsedCollection[] }>>('nothing'),
  'obsImport.listCollections':
    request<(folder?: { dir?: string }) => Result<{ collections: readonly BrowsedCollection[] }>>('record or {}'),
  'obsImport.readCollection':
    request<(collection?: { file: string; dir?: string }) => Result<{ fileName: string; text: string }>>(
      'record or {}',
    ),
  'obsImport.parse': request<(path?: string) => Result<{ path: string; model: unknown }>>('text'),
  'obsImport.create':
    request<
      (scenes: { filePath: string; selections: unknown; activate?: boolean }) => Result<{ results: readonly unknown[] }>
    >('record'),

  'media.local.status': request<() => Result<{ supported: boolean; platform: string }>>('nothing'),
  'media.local.sessions': request<() => Result<{ sessions: readonly unknown[]; currentId: string }>>('nothing'),
  'media.local.snapshot':
    request<(session?: { sessionId?: string; art?: boolean }) => Result<{ snapshot: unknown }>>('record or {}'),
  'media.local.control':
    request<(order?: { sessionId?: string; verb: string }) => Result<{ applied: boolean; verb: string }>>(
      'record or {}',
    ),
  'media.local.seek':
    request<(order?: { sessionId?: string; position: number }) => Result<{ applied: boolean; position: number }>>(
      'record or {}',
    ),
  'media.local.watch': request<(session?: { sessionId?: string }) => Result<{ watching: unknown }>>('record or {}'),
  'media.local.push':
    request<(push?: { enabled?: boolean; sessionId?: string }) => Result<{ enabled: boolean; sessionId: string }>>(
      'record or {}',
    ),
  'media.local.setAppVolume':
    request<(volume?: { sessionId?: string; pct: number }) => Result<{ applied: boolean; pid: number; level: number }>>(
      'record or {}',
    ),
  'media.local.takeOver': request<() => Outcome>('nothing'),
  'media.local.policy': request<() => unknown>('nothing'),
  'media.local.syncPolicy': request<() => { ok: boolean }>('nothing'),

  'chatlog.search': request<
    (query: { platform: string; channelId: string; q?: string; viewerId?: string; limit?: number }) => {
      ok: boolean;
      rows: readonly unknown[];
      error?: string;
    }
  >('record'),
  'chatlog.status': request<(channel: { platform: string; channelId: string }) => { ok: boolean }>('record'),
  'chatlog.sync': request<() => unknown>('nothing'),

  'vision:reading': request<(reading?: object) => { ok: boolean; reason?: string }>('record or {}'),
  'gameState.status': request<() => object | null>('nothing'),
};

/** Handled like the others, and sent by no page. */
export const MEMBERLESS_REQUESTS = {
  'gameState.arm': request<(game: string) => { ok: boolean; reason?: string }>('text'),
};

/** Members that don't stand under the name of their channel. */
export const RENAMED_MEMBERS = {
  'app.version': 'appVersion',
  'shell.openExternal': 'openExternal',
  'delay.card': 'delay.setCard',
  'delay.drainOnStop': 'delay.setDrainOnStop',
  'vision:reading': 'vision.report',
} as const satisfies { [Channel in RequestChannel]?: string };

export interface BridgeEvents {
  'streaming:status': StatusEvent;
  'delay:drain': DrainNotice | null;
  'studio:advanced-state': AdvancedState;
  'studio:obs-event': { kind: string };
  'studio:managed-notice': ManagedNotice;
  'vision:status': { slug: string; standDown: boolean; userId: string; gone: boolean; sourceName?: string };
  'media.local:event': { type: string; ts: number };
  'cloudStudio:input-busy': { owner: string; ownerName: string; ts: number };
}

export const EVENT_MEMBERS = {
  'streaming:status': 'streaming.onStatus',
  'delay:drain': 'delay.onDrain',
  'studio:advanced-state': 'studio.onAdvancedState',
  'studio:obs-event': 'studio.onObsEvent',
  'studio:managed-notice': 'studio.onManagedNotice',
  'vision:status': 'vision.onStatus',
  'media.local:event': 'media.local.onChange',
  'cloudStudio:input-busy': 'cloudStudio.onInputBusy',
} as const satisfies Record<keyof BridgeEvents, string>;

/** The overlays that `obs.overlay.add` of this build accepts. */
export const OVERLAY_KINDS = ['alert', 'widget', 'tts'] as const;

export type RequestChannel = keyof typeof REQUESTS;

type HandledRequests = typeof REQUESTS & typeof MEMBERLESS_REQUESTS;

/** One handler for each channel. A feature types its own as `Pick<BridgeHandlers, …>`. */
export type BridgeHandlers = { readonly [Channel in keyof HandledRequests]: HandlerOf<HandledRequests[Channel]> };

type MemberPath<Channel> = Channel extends keyof typeof RENAMED_MEMBERS ? (typeof RENAMED_MEMBERS)[Channel] : Channel;

type Members = { [Channel in RequestChannel as MemberPath<Channel>]: MemberOf<(typeof REQUESTS)[Channel]> } & {
  [Channel in keyof BridgeEvents as (typeof EVENT_MEMBERS)[Channel]]: (
    listener: (payload: BridgeEvents[Channel]) => void,
  ) => () => void;
} & { 'obs.overlay.kinds': typeof OVERLAY_KINDS };

/** What the service's pages find as `zorv`. */
export type Zorv = Tree<Members>;
