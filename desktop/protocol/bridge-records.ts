/** The records that pages get from the bridge and that no other part of the program has. */

export type Result<Details> = ({ ok: true } & Details) | { ok: false; error: string };

export interface GoLiveOptions {
  /** "cloud" or "cloud-studio"; anything else broadcasts from this PC. */
  mode?: string;
}

export interface GoLiveAnswer {
  ok: boolean;
  mode?: 'local' | 'cloud' | 'cloud-studio';
  error?: string;
  /** With the error "input_busy": who holds the cloud studio's input. */
  owner?: string;
  ownerName?: string;
}

export type StudioState = 'offline' | 'warm' | 'live';

export interface StopReason {
  reason: string;
  /** Milliseconds since the epoch. */
  ts: number;
}

export interface DesktopState {
  agent: true;
  /** The managed OBS is up, on air or not. */
  studioActive: boolean;
  studioState: StudioState;
  /** Destinations are being sent to. */
  studioLive: boolean;
  cloudEnabled: boolean;
  liveSlots: readonly string[];
  /** The streamer's own OBS. */
  obsRunning: boolean;
  appVersion: string;
  lastStopReason: StopReason | null;
  cloudStudioWaiting: boolean;
  cloudStudioWaitReason: 'provisioning' | 'booting' | 'failed' | null;
}

export type StudioArmed = Result<{ already?: true; arming?: true }>;

/** Whether the managed OBS's own window is open to the streamer. */
export interface AdvancedState {
  open: boolean;
}

export interface ManagedNotice {
  text: string;
  reasons: readonly string[];
  ts: number;
}

/** How stream controllers on this PC reach the managed OBS. */
export interface ExternalControl {
  host: string;
  port: number;
  password: string;
  studioRunning: boolean;
  /** The running studio was started with an older password. */
  pendingRestart: boolean;
}

export interface Video {
  width: number;
  height: number;
  fps: number;
}

export interface Canvas extends Video {
  /** kbit/s. */
  bitrate: number;
}

// The service's scenes in the managed OBS

export type SceneId = number | string;

/** Without a studio there is nothing to apply a change to. */
export type Applied = Result<{ applied: boolean }>;

export interface ManagedScenes {
  seeded: boolean;
  hasCollections: boolean;
  localCollections: unknown;
  studioRunning: boolean;
}

export interface OverlayPlaces {
  via: 'live' | 'disk';
  scenes: readonly { name: string }[];
  canvas: { width: number; height: number };
}

export interface NewOverlay {
  /** One of those that `zorv` lists; anything else is an alert box. */
  kind?: string;
  sceneName: string;
  overlayToken: string;
  widgetId?: number | string;
  widgetType?: string;
  width?: number;
  height?: number;
}

export interface AddedOverlay {
  via: 'live' | 'disk';
  action: string;
  inputName: string;
  sceneItemId?: number | null;
}

// The managed OBS as it runs, under its own names

/** An entry of a list to pick from. */
export interface Choice {
  id: string;
  label: string;
}

export interface NamedInput {
  name: string;
  kind: string;
}

export interface NewInput {
  sceneName?: string;
  inputKind: string;
  overrides?: object;
  name?: string;
}

export interface LiveScenes {
  scenes: readonly { name: string; index: number }[];
  currentProgramSceneName: string | null;
}

export interface SceneItem {
  id: number;
  name: string;
  kind: string;
  enabled: boolean;
  index: number;
}

export interface ItemRef {
  /** Without it: the scene on program. */
  sceneName?: string;
  sceneItemId: number;
}

export interface Transform {
  positionX: number;
  positionY: number;
  scaleX: number;
  scaleY: number;
  rotation: number;
  sourceWidth: number;
  sourceHeight: number;
  width: number;
  height: number;
}

export interface Filter {
  name: string;
  kind: string;
  enabled: boolean;
  index: number;
}

export interface FilterRef {
  inputName: string;
  filterName: string;
}

export interface FilterState extends Omit<Filter, 'name'> {
  settings: object;
}

export interface NewFilter {
  inputName: string;
  kind: string;
  name?: string;
  settings?: object;
}

export interface Screenshot {
  /** A scene or a source; without it the scene on program. */
  name?: string;
  format?: string;
  width?: number;
  height?: number;
  quality?: number;
}

// The streamer's own OBS and Streamlabs

export interface StreamingSoftware {
  installed: boolean;
  profiles: readonly string[];
}

export interface ConfiguredProfiles {
  patched: readonly string[];
  failed: readonly { profile: string; error: string }[];
  softwareName: string;
}

/** One line of the comparison between a profile's output and what a broadcast needs, as shown. */
export interface OutputCheckRow {
  key: string;
  label: string;
  ok: boolean;
  want: string;
  got: string;
}

export interface OutputCheck {
  profile: string;
  rows: readonly OutputCheckRow[];
  /** There are earlier settings to roll back to. */
  hasBackup: boolean;
}

export interface AppliedOutput {
  profile: string;
  encoder: string;
  /** kbit/s. */
  bitrate: number;
  /** The folder that holds the profile as it was. */
  backup: string;
}

/** What comes of a dialog in which the streamer picks a file or folder. */
export type Picked<Details> = Result<Details> | { ok: false; canceled: true };

/** A scene collection as listed before it is read. */
export interface ListedCollection {
  name: string;
  fileName: string;
  path: string;
  /** Milliseconds since the epoch. */
  mtime: number | null;
  sceneCount: number;
  sourceCount: number;
  /** The file holds no scene collection. */
  parseError?: true;
}

export interface CollectionRef {
  file: string;
  dir?: string;
}

export interface CollectionImport {
  filePath: string;
  selections: readonly {
    sceneName: string;
    /** Places in that scene's list of items. */
    itemIdxs?: readonly number[];
  }[];
  /** Puts the first imported scene on program. */
  activate?: boolean;
}

export interface ImportedScene {
  scene: string;
  ok: boolean;
  error?: string;
  /** The service's. */
  id?: number | string;
  action?: 'created' | 'updated';
}

// What else runs on this PC

export interface MediaSession {
  /** Without it: the one that Windows calls current. */
  sessionId?: string;
}

export interface ChatQuery {
  platform: string;
  channelId: string;
  q?: string;
  viewerId?: string;
  limit?: number;
}
