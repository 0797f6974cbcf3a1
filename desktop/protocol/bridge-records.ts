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

export interface Canvas {
  width: number;
  height: number;
  fps: number;
  /** kbit/s. */
  bitrate: number;
}

/** An entry of a list to pick from. */
export interface Choice {
  id: string;
  label: string;
}

export interface AudioInput {
  name: string;
  kind: string;
}

export interface LiveScene {
  name: string;
  index: number;
}

export interface LiveSceneItem {
  id: number;
  name: string;
  kind: string;
  enabled: boolean;
  index: number;
}

export interface LiveFilter {
  name: string;
  kind: string;
  enabled: boolean;
  index: number;
}

export interface SourceSettings {
  settings: object;
}

/** Without a scene: the one on program. */
export interface ItemRef {
  sceneName?: string;
  sceneItemId: number;
}

export interface SceneItemTransform {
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

/** A scene collection of the streamer's own OBS, as listed before it is read. */
export interface BrowsedCollection {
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
