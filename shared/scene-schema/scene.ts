/**
 * How the service stores a scene, which is an arrangement of cameras, texts, images and other sources. The studio and
 * the cloud studio show the same scenes.
 */

/** Positions are given for a picture of this size, even in portrait scenes. Each canvas stretches them to its own. */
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
/** The service's cloud studio, and the studio on the streamer's PC. */
export const SCENE_ENVS = ['cloud', 'desktop'] as const;

export const MAX_DEVICE_ID_LEN = 512;
export const MAX_OVERLAY_TOKEN_LEN = 512;

export type SceneCanvasId = (typeof SCENE_CANVAS_IDS)[number];
export type SceneEnv = (typeof SCENE_ENVS)[number];

export interface Scene {
  readonly version: 1;
  readonly sources: readonly SceneSource[];
  readonly audio: { readonly micLevel: number; readonly overlayLevel: number };
  /** A scene without this value is for a landscape picture. */
  readonly canvas?: SceneCanvasId;
  /** Set if the streamer can edit the scene only in OBS, for example because the scene contains a group. */
  readonly liveManaged?: true;
  /** For example one for a landscape and one for a portrait picture. */
  readonly canvases?: readonly SceneCanvas[];
  /** What only OBS can show, such as groups. The list names these items, but doesn't contain their settings. */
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
  /** A source with a higher `z` lies on top. */
  readonly z: number;
  readonly visible: boolean;
  /** The name that the streamer has given to the source in OBS. */
  readonly obsName?: string;
  /** The id of the only canvas that shows the source. Without an id, every canvas shows it. */
  readonly canvasId?: string;
  /** Set if viewers should hear the sound of the source's page. */
  readonly rerouteAudio?: true;
}

/**
 * Shows the streamer: with a camera of the PC, or, if no camera is named, with the picture that the streamer's phone or
 * PC sends to the service.
 */
export interface CameraSource extends SourceBase {
  readonly type: 'camera';
  /** The id under which OBS knows the camera. Browsers use other ids for the same camera. */
  readonly deviceId?: string;
}

/** Shows the picture that the streamer's phone or PC sends to the service. */
export interface StudioInputSource extends SourceBase {
  readonly type: 'studio-input';
}

export interface BrowserSource extends SourceBase {
  readonly type: 'browser';
  /** Must begin with https. */
  readonly url: string;
}

export interface ImageSource extends SourceBase {
  readonly type: 'image';
  /** An address, or the path of a file on this PC if the image was imported from OBS. */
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

/** A source with all settings that OBS has for it, for example a captured game. Only OBS can change these settings. */
export interface ObsNativeSource extends SourceBase {
  readonly type: 'obs-native';
  readonly obsKind?: string;
  readonly nativeSettings?: Readonly<Record<string, unknown>> | null;
}

/** Shows a page of the service: the alerts, a widget, or messages that are read aloud. */
export interface OverlaySource extends SourceBase {
  readonly type: 'alert' | 'widget' | 'tts';
  /** The secret key in the address of the overlay's page. The streamer can make it invalid. */
  readonly overlayToken: string;
  /** The widget's number at the service. The app doesn't need the number to show the widget. */
  readonly widgetId?: number;
}

/** Only for the cloud studio, because on the streamer's PC the app itself plays the music. */
export interface MusicPlayerSource extends SourceBase {
  readonly type: 'music-player';
  readonly overlayToken: string;
  readonly widgetId?: number;
}

type KeyOfAny<Union> = Union extends unknown ? keyof Union : never;

/** A scene that nobody has checked, for example from a file or a page. Each field can be missing or have any type. */
export type UncheckedScene = { readonly [Key in keyof Scene]?: unknown };
export type UncheckedSource = { readonly [Key in KeyOfAny<SceneSource>]?: unknown };
