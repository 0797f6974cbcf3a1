/**
 * Defines how the service stores a scene, which is an arrangement of cameras, texts, images and other sources. The
 * studio and the cloud studio show the same scenes.
 */

/**
 * The positions of all sources are given for a picture of this size, even in portrait scenes. Each canvas stretches
 * them to its own size.
 */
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
/** The places where a scene can be shown: the service's cloud studio, and the studio on the streamer's PC. */
export const SCENE_ENVS = ['cloud', 'desktop'] as const;

/** The longest id of a camera that a scene may contain, in characters. */
export const MAX_DEVICE_ID_LEN = 512;
export const MAX_OVERLAY_TOKEN_LEN = 512;

export type SceneCanvasId = (typeof SCENE_CANVAS_IDS)[number];
export type SceneEnv = (typeof SCENE_ENVS)[number];

export interface Scene {
  readonly version: 1;
  readonly sources: readonly SceneSource[];
  readonly audio: { readonly micLevel: number; readonly overlayLevel: number };
  /** Whether the scene is for a landscape or a portrait picture. A scene without this value is for landscape. */
  readonly canvas?: SceneCanvasId;
  /** Set if the streamer can edit the scene only in OBS, for example because the scene contains a group. */
  readonly liveManaged?: true;
  /**
   * The canvases of this scene, such as a landscape and a portrait picture. A source with a `canvasId` is shown only on
   * the canvas with this id.
   */
  readonly canvases?: readonly SceneCanvas[];
  /**
   * The items of the scene that only OBS can show, such as groups. The list names the items, but doesn't contain their
   * settings.
   */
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
  /** Decides which sources cover others: a source with a higher `z` lies on top. */
  readonly z: number;
  readonly visible: boolean;
  /** The name that the streamer has given to the source in OBS. */
  readonly obsName?: string;
  /** The id of the only canvas that shows the source. Without an id, every canvas shows it. */
  readonly canvasId?: string;
  /** Set if the source is a page whose sound viewers should hear. */
  readonly rerouteAudio?: true;
}

/**
 * A source that shows the streamer: with a camera of the PC, or, if no camera is named, with the picture that the
 * streamer's phone or PC sends to the service.
 */
export interface CameraSource extends SourceBase {
  readonly type: 'camera';
  /** The id under which OBS knows the camera. Browsers use other ids for the same camera. */
  readonly deviceId?: string;
}

/**
 * A source that shows the picture that the streamer's phone or PC sends to the service. To show a camera of the PC
 * directly, a scene uses a `CameraSource`.
 */
export interface StudioInputSource extends SourceBase {
  readonly type: 'studio-input';
}

export interface BrowserSource extends SourceBase {
  readonly type: 'browser';
  /** The address of the page that the source shows. It must begin with https. */
  readonly url: string;
}

export interface ImageSource extends SourceBase {
  readonly type: 'image';
  /** The address of the image, or the path of a file on this PC if the source was imported from OBS. */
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

/**
 * A source that the service stores with all settings that OBS has for it, for example a captured game. Only OBS can
 * change these settings.
 */
export interface ObsNativeSource extends SourceBase {
  readonly type: 'obs-native';
  readonly obsKind?: string;
  readonly nativeSettings?: Readonly<Record<string, unknown>> | null;
}

/** A source that shows a page of the service: the alerts, a widget, or messages that are read aloud. */
export interface OverlaySource extends SourceBase {
  readonly type: 'alert' | 'widget' | 'tts';
  /** The secret key in the address of the overlay's page. The streamer can make the key invalid. */
  readonly overlayToken: string;
  /** The widget's number at the service. The app doesn't need the number to show the widget. */
  readonly widgetId?: number;
}

/**
 * A source that plays the service's music. Only the cloud studio uses it, because on the streamer's PC the app itself
 * plays the music.
 */
export interface MusicPlayerSource extends SourceBase {
  readonly type: 'music-player';
  readonly overlayToken: string;
  readonly widgetId?: number;
}

type KeyOfAny<Union> = Union extends unknown ? keyof Union : never;

/** A scene that nobody has checked, for example from a file or a page. Each field can be missing or have any type. */
export type UncheckedScene = { readonly [Key in keyof Scene]?: unknown };
export type UncheckedSource = { readonly [Key in KeyOfAny<SceneSource>]?: unknown };
