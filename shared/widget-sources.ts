/**
 * The size, sound and name that the service's overlays get when they are added to OBS. Overlays that are already in OBS
 * stay as they are.
 */
import { asText, finiteNumber } from './outside-data.ts';
import { REFERENCE_FRAME } from './scene-schema/scene.ts';

export interface Box {
  readonly w: number;
  readonly h: number;
}

/** The picture to which an overlay is added. A missing width counts as 1920, and a missing height as 1080. */
export type FrameSize = { readonly w?: unknown; readonly h?: unknown } | null | undefined;

export type WidgetType = keyof typeof WIDGET_TYPE_LABELS;

export const WIDGET_TYPE_LABELS = {
  'emote-wall': 'Emote wall',
  'end-credits': 'End credits',
  ticker: 'Event ticker',
  goal: 'Goal bar',
  poll: 'Poll',
  prediction: 'Prediction',
  'chat-box': 'Chat box',
  'event-list': 'Event list',
  leaderboard: 'Leaderboard',
  'stream-labels': 'Stream labels',
  countdown: 'Countdown',
  'viewer-count': 'Viewer count',
  'media-share': 'Media share',
  'spin-wheel': 'Spin wheel',
  giveaway: 'Giveaway',
  'song-player': 'Song player',
  'now-playing': 'Now playing',
} as const;
export const WIDGET_TYPE_LABEL_DEFAULT = 'Widget';

/** Fills the whole picture: every size is later limited to the size of the picture. */
const ALL = Infinity;

/** The sizes that new widgets get in OBS, in pixels. */
export const WIDGET_SOURCE_DIMS: Readonly<Record<WidgetType, Box>> = {
  'emote-wall': { w: ALL, h: ALL },
  'end-credits': { w: ALL, h: ALL },
  ticker: { w: ALL, h: 96 },
  goal: { w: ALL, h: 160 },
  poll: { w: ALL, h: 320 },
  prediction: { w: ALL, h: 320 },
  'chat-box': { w: 520, h: 860 },
  'event-list': { w: 480, h: 640 },
  leaderboard: { w: 460, h: 520 },
  'stream-labels': { w: 520, h: 320 },
  countdown: { w: 640, h: 260 },
  'viewer-count': { w: 340, h: 200 },
  'media-share': { w: 960, h: 540 },
  'spin-wheel': { w: 620, h: 700 },
  giveaway: { w: 900, h: 300 },
  'song-player': { w: 480, h: 270 },
  'now-playing': { w: 520, h: 140 },
};
export const WIDGET_SOURCE_DEFAULT: Box = { w: 800, h: 450 };

/**
 * The pages of these widgets were designed for another size than they get in OBS today. Without this table, the text in
 * widgets that streamers already use would change its size.
 */
export const WIDGET_DESIGN_FRAMES: Partial<Readonly<Record<WidgetType, Box>>> = { 'now-playing': { w: 520, h: 200 } };

/** The text in these lists grows only with the source's width. With less height, they show fewer rows. */
export const WIDGET_SCALE_AXES: Partial<Readonly<Record<WidgetType, 'w'>>> = {
  'chat-box': 'w',
  'event-list': 'w',
  leaderboard: 'w',
  'stream-labels': 'w',
};

/** OBS must send the sound of these widgets to the viewers. Otherwise, only the streamer would hear it. */
export const WIDGET_SOURCE_AUDIO: ReadonlySet<unknown> = new Set<WidgetType>(['song-player']);
export const OVERLAY_KIND_AUDIO: ReadonlySet<unknown> = new Set(['alert', 'tts']);

export const OVERLAY_SOURCE_NAMES = { alert: 'Vesk Alerts', tts: 'Vesk TTS' } as const;
export const OVERLAY_SOURCE_WIDGET_PREFIX = 'Vesk ';

/**
 * OBS gives this style sheet to every new source with a web page. With another style sheet, the pages of overlays could
 * have a wrong size.
 */
export const DEFAULT_BROWSER_CSS = 'body { background-color: rgba(0, 0, 0, 0); margin: 0px auto; overflow: hidden; }';

export function widgetSourceDims(type: unknown, frame?: FrameSize): Box {
  return fitInto(frame, lookUp(WIDGET_SOURCE_DIMS, type) ?? WIDGET_SOURCE_DEFAULT);
}

/** If the source in OBS has another size than this, the page makes its text larger or smaller. */
export function widgetDesignFrame(type: unknown, frame?: FrameSize): Box {
  const listed = lookUp(WIDGET_DESIGN_FRAMES, type);
  return listed ? fitInto(frame, listed) : widgetSourceDims(type, frame);
}

/** The text grows with the width of the source ("w"), or only if both width and height grow ("min"). */
export function widgetScaleAxis(type: unknown): 'w' | 'min' {
  return lookUp(WIDGET_SCALE_AXES, type) ?? 'min';
}

export function widgetRoutesAudio(type: unknown): boolean {
  return WIDGET_SOURCE_AUDIO.has(type);
}

export function overlayKindRoutesAudio(kind: unknown): boolean {
  return OVERLAY_KIND_AUDIO.has(kind);
}

export function widgetTypeLabel(type: unknown): string {
  return lookUp(WIDGET_TYPE_LABELS, type) ?? WIDGET_TYPE_LABEL_DEFAULT;
}

/**
 * Contains the widget's number and not the streamer's own name for the widget, so that the source is still found after
 * the widget was renamed.
 */
export function overlaySourceName(kind: unknown, widgetId?: unknown, type?: unknown): string {
  if (kind === 'alert' || kind === 'tts') return OVERLAY_SOURCE_NAMES[kind];
  return `${OVERLAY_SOURCE_WIDGET_PREFIX}${widgetTypeLabel(type)} (${asText(finiteNumber(widgetId) ?? 'x')})`;
}

/** Names that every JavaScript object has, such as "constructor", don't count as keys. */
function lookUp<Row>(table: Readonly<Record<string, Row>>, key: unknown): Row | undefined {
  return typeof key === 'string' && Object.hasOwn(table, key) ? table[key] : undefined;
}

function fitInto(frame: FrameSize, box: Box): Box {
  return {
    w: Math.min(sideOf(frame?.w, REFERENCE_FRAME.w), box.w),
    h: Math.min(sideOf(frame?.h, REFERENCE_FRAME.h), box.h),
  };
}

function sideOf(value: unknown, missing: number): number {
  return Math.max(1, Math.round(finiteNumber(value) || missing));
}
