/**
 * A scene is one streaming layout as the service stores it. The studio and the service's own compositor draw the same
 * document. An absent key stands for its default.
 */

/** A source's place is given in this frame, also in a portrait scene; each canvas stretches it to its own size. */
export const REFERENCE_FRAME = { w: 1920, h: 1080 } as const;

export const SOURCE_TYPES = [
  'camera',
  'browser',
  'image',
  'text',
  'studio-input',
  'obs-native',
  'alert',
  'widget',
  'tts',
  'music-player',
] as const;
export const SCENE_CANVAS_IDS = ['landscape', 'portrait'] as const;
/** The service's hosted compositor, and the studio on the streamer's PC. */
export const SCENE_ENVS = ['cloud', 'desktop'] as const;

/** The longest device id, in UTF-16 code units of the stored text. */
export const MAX_DEVICE_ID_LEN = 512;
export const MAX_OVERLAY_TOKEN_LEN = 512;

export type SceneCanvasId = (typeof SCENE_CANVAS_IDS)[number];
export type SceneEnv = (typeof SCENE_ENVS)[number];

export interface Scene {
  readonly version: 1;
  readonly sources: readonly SceneSource[];
  readonly audio: { readonly micLevel: number; readonly overlayLevel: number };
  /** The canvas that the whole scene is meant for; landscape when absent. */
  readonly canvas?: SceneCanvasId;
  /** The scene is edited in the running OBS, so it is not rebuilt from this document. */
  readonly liveManaged?: true;
  /** Canvases that a source can name in its `canvasId`, so that no other canvas shows it. */
  readonly canvases?: readonly SceneCanvas[];
  /** OBS items that no source type can hold, kept as they were read. */
  readonly obsRaw?: readonly unknown[];
}

export interface SceneCanvas {
  readonly id: string;
  readonly w: number;
  readonly h: number;
  readonly orientation: SceneCanvasId;
}

export type SceneSource =
  | CameraSource
  | StudioInputSource
  | BrowserSource
  | ImageSource
  | TextSource
  | ObsNativeSource
  | OverlaySource
  | MusicPlayerSource;

interface SourceBase {
  readonly id: string;
  readonly x: number;
  readonly y: number;
  readonly w: number;
  readonly h: number;
  /** Stacking order: a source with a higher `z` lies above. */
  readonly z: number;
  readonly visible: boolean;
  /** The name that the source had in OBS when it was imported. The streamer knows the source by it. */
  readonly obsName?: string;
  /** The only canvas that shows the source; when absent, every canvas shows it. */
  readonly canvasId?: string;
  /** Set if the page plays sound that belongs in the stream. */
  readonly rerouteAudio?: true;
}

/** The streamer's picture: a capture device of the PC, or the studio feed when no device is named. */
export interface CameraSource extends SourceBase {
  readonly type: 'camera';
  /** OBS's own id of the capture device, not a browser's. */
  readonly deviceId?: string;
}

/** The studio feed, whatever cameras the PC has. */
export interface StudioInputSource extends SourceBase {
  readonly type: 'studio-input';
}

export interface BrowserSource extends SourceBase {
  readonly type: 'browser';
  /** Always https. */
  readonly url: string;
}

export interface ImageSource extends SourceBase {
  readonly type: 'image';
  /** An asset's address, or a file path of this PC after an import from OBS. */
  readonly url: string;
  readonly assetId?: string | number;
}

export interface TextSource extends SourceBase {
  readonly type: 'text';
  readonly text: string;
  readonly style: TextStyle;
}

export interface TextStyle {
  readonly font?: string;
  readonly size?: number;
  readonly color?: string;
  readonly bold?: boolean;
  readonly align?: string;
  readonly bg?: string;
  readonly stroke?: { readonly color?: string; readonly width?: number };
}

/** A window, game or screen capture. It's stored as OBS gave it, and edited only in OBS. */
export interface ObsNativeSource extends SourceBase {
  readonly type: 'obs-native';
  readonly obsKind?: string;
  readonly nativeSettings?: Readonly<Record<string, unknown>> | null;
}

/** The alerts, one widget or the spoken messages, each a page that the service draws. */
export interface OverlaySource extends SourceBase {
  readonly type: 'alert' | 'widget' | 'tts';
  /** Opens the overlay's page; the streamer can revoke it. */
  readonly overlayToken: string;
  /** For display only. */
  readonly widgetId?: number;
}

/** The service's music; on the PC the app plays it itself, so only the cloud draws this source. */
export interface MusicPlayerSource extends SourceBase {
  readonly type: 'music-player';
  readonly overlayToken: string;
  readonly widgetId?: number;
}

type KeyOfAny<Union> = Union extends unknown ? keyof Union : never;

/**
 * A scene or source from the service, a file or a page that nobody has checked: any key may be missing or hold any
 * value. Every `Scene` is an `UncheckedScene` too.
 */
export type UncheckedScene = { readonly [Key in keyof Scene]?: unknown };
export type UncheckedSource = { readonly [Key in KeyOfAny<SceneSource>]?: unknown };
