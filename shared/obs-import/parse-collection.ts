/** Reads scenes from a file of OBS: what each source becomes in a scene of the service, or why it can't be imported. */
import { filledText, finiteNumber, isHttpsUrl, isRecord, listOf, recordOf } from '../outside-data.ts';
import type { Rect, Size } from './canvas-scaling.ts';

export interface ParsedObsCollection {
  readonly baseCanvas: Size;
  readonly scenes: readonly ParsedObsScene[];
}

export interface ParsedObsScene {
  readonly name: string;
  /** Whether OBS showed this scene when it last saved the file. */
  readonly isActive: boolean;
  /** The first source is behind all others. */
  readonly items: readonly ParsedObsItem[];
}

/** An `obs-native` source is stored exactly as OBS describes it, so that it can be created again. */
export type ObsItemClassification = 'browser' | 'image' | 'camera-replaced' | 'obs-native' | 'unsupported';

export interface ParsedObsItem {
  readonly sourceName: string;
  /**
   * OBS's name for the kind of source. "scene" stands for a scene within a scene, and "unknown" for a source that is
   * missing in the file.
   */
  readonly kind: string;
  readonly classification: ObsItemClassification;
  /** Tells the streamer why the source can't be imported. */
  readonly reason?: string;
  /** Only for browser sources. */
  readonly url?: string;
  /** Only for image sources. */
  readonly file?: string;
  /** The size of a browser source's page, or of the picture that an `obs-native` source captures. */
  readonly browserSize?: Size;
  readonly pos: Point;
  readonly bounds: Point;
  /** How OBS fits the source into a box. 0 means no box: the source has its original size, multiplied by `scale`. */
  readonly boundsType: number;
  /** Never 0, but negative if the source is mirrored. */
  readonly scale: Point;
  readonly align: number;
  /** Clockwise, in degrees. Only known if the scene was read from a running OBS. */
  readonly rotation?: number;
  readonly visible: boolean;
  /** Only for `obs-native` sources, like `nativeSettings`. */
  readonly obsKind?: string;
  readonly nativeSettings?: ObsData;
}

type ObsData = Readonly<Record<string, unknown>>;

interface Point {
  readonly x: number;
  readonly y: number;
}

/** Sources of these kinds are taken for the streamer's camera. */
export const CAMERA_KINDS: ReadonlySet<string> = new Set([
  'dshow_input',
  'av_capture_input',
  'ffmpeg_source',
  'vlc_source',
]);

/** In OBS's files, `align` adds up the sides at which a position lies. */
const SIDE = { left: 1, right: 2, top: 4, bottom: 8 } as const;
export const ALIGN_TOP_LEFT = SIDE.left + SIDE.top;
/** A value of `bounds_type`: the source fills its box as far as possible without changing its proportions. */
export const BOUNDS_SCALE_INNER = 2;

const UNSUPPORTED_REASON: ReadonlyMap<string, string> = new Map([
  ['monitor_capture', 'display capture can’t render in Vesk'],
  ['xcomposite_input', 'display capture can’t render in Vesk'],
  ['display_capture', 'display capture can’t render in Vesk'],
  ['game_capture', 'game capture can’t render in Vesk'],
  ['window_capture', 'window capture can’t render in Vesk'],
  ['text_gdiplus_v3', 'text sources aren’t supported yet'],
  ['text_gdiplus_v2', 'text sources aren’t supported yet'],
  ['text_ft2_source_v2', 'text sources aren’t supported yet'],
  ['color_source_v3', 'color sources aren’t supported yet'],
  ['group', 'groups aren’t supported yet — add the group’s sources individually'],
  ['scene', 'nested scenes aren’t supported yet'],
]);

/**
 * Throws if the JSON has no list `sources`. Wrong values inside the file get defaults, or become the reason why a
 * source can't be imported.
 */
export function parseObsCollection(json: unknown): ParsedObsCollection {
  if (!isRecord(json) || !Array.isArray(json.sources)) {
    throw new Error('not an OBS scene collection (missing sources[])');
  }
  const entries = json.sources.filter(isRecord);
  const sources = sourcesByName(entries);
  const resolution = recordOf(json.resolution);
  const activeName = filledText(json.current_program_scene) ?? filledText(json.current_scene);
  return {
    baseCanvas: { w: finiteNumber(resolution.x) || 1920, h: finiteNumber(resolution.y) || 1080 },
    scenes: entries.filter(isScene).map(({ name, settings }) => ({
      name: filledText(name) ?? '',
      isActive: activeName !== undefined && name === activeName,
      items: listOf(recordOf(settings).items).map((item) => parseItem(recordOf(item), sources)),
    })),
  };
}

const isScene = (entry: ObsData) => entry.id === 'scene';

/** A source wins over a scene with the same name, and the last of several sources with the same name wins. */
function sourcesByName(entries: readonly ObsData[]): ReadonlyMap<unknown, ObsData> {
  const scenesFirst = [...entries.filter(isScene), ...entries.filter((entry) => !isScene(entry))];
  return new Map(scenesFirst.filter(({ name }) => typeof name === 'string').map((entry) => [entry.name, entry]));
}

function parseItem(item: ObsData, sources: ReadonlyMap<unknown, ObsData>): ParsedObsItem {
  const source = recordOf(sources.get(item.name));
  const scale = pointOf(item.scale);
  return {
    sourceName: filledText(item.name) ?? '',
    ...classify(source),
    pos: pointOf(item.pos),
    bounds: pointOf(item.bounds),
    boundsType: finiteNumber(item.bounds_type) || 0,
    scale: { x: scale.x || 1, y: scale.y || 1 },
    align: finiteNumber(item.align) || ALIGN_TOP_LEFT,
    visible: item.visible !== false,
  };
}

type Classified = Pick<ParsedObsItem, 'kind' | 'classification' | 'reason' | 'url' | 'file' | 'browserSize'>;

function classify({ id, versioned_id: versionedId, settings }: ObsData): Classified {
  const kind = filledText(id) ?? 'unknown';
  const unsupported = (reason: string) => ({ kind, classification: 'unsupported' as const, reason });
  const { url, width, height, file, local_file: localFile } = recordOf(settings);
  if (kind === 'browser_source') {
    if (!isHttpsUrl(url)) return { ...unsupported('browser source URL must be https'), url: filledText(url) ?? '' };
    // OBS leaves out settings that have their default value.
    const browserSize = { w: finiteNumber(width) || 800, h: finiteNumber(height) || 600 };
    return { kind, classification: 'browser', url, browserSize };
  }
  if (kind === 'image_source') {
    const path = filledText(file) ?? filledText(localFile);
    return path
      ? { kind, classification: 'image', file: path }
      : { ...unsupported('image source has no file'), file: '' };
  }
  if (CAMERA_KINDS.has(kind)) return { kind, classification: 'camera-replaced' };
  // OBS's files name the kind of a source in two fields: a plain colour, for example, is called "color_source" in one
  // and "color_source_v3" in the other.
  const reason = UNSUPPORTED_REASON.get(kind) ?? UNSUPPORTED_REASON.get(filledText(versionedId) ?? '');
  return unsupported(reason ?? `${kind} isn’t supported`);
}

function pointOf(value: unknown): Point {
  const { x, y } = recordOf(value);
  return { x: finiteNumber(x) || 0, y: finiteNumber(y) || 0 };
}

/** Positive even for a mirrored source, whose `scale` is negative. */
export function itemSize({ boundsType, bounds, scale }: ParsedObsItem, native: Size = { w: 0, h: 0 }): Size {
  return boundsType > 0
    ? { w: bounds.x, h: bounds.y }
    : { w: Math.abs(scale.x) * native.w, h: Math.abs(scale.y) * native.h };
}

/**
 * `pos` counts as the top left corner, whatever `align` says. Only a mirrored source without a box is shifted by its
 * own width or height, because OBS flips it around `pos`.
 */
export function itemBox({ pos, boundsType, scale, align, rotation = 0 }: ParsedObsItem, size: Size): Rect {
  const shift = (length: number, side: number, [before, after]: readonly [number, number]) => {
    if (boundsType > 0 || side > 0) return 0;
    return align & before ? -length : align & after ? length : 0;
  };
  const [x, y] = [shift(size.w, scale.x, [SIDE.left, SIDE.right]), shift(size.h, scale.y, [SIDE.top, SIDE.bottom])];
  const [cos, sin] = [Math.cos((rotation * Math.PI) / 180), Math.sin((rotation * Math.PI) / 180)];
  return { x: pos.x + x * cos - y * sin, y: pos.y + x * sin + y * cos, ...size };
}
