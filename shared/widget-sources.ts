/**
 * The size, sound and OBS name of a new source, for each of the service's overlays. A change of these tables doesn't
 * change the sources that are already in OBS.
 */
import { asText, finiteNumber } from './outside-data.ts';
import { REFERENCE_FRAME } from './scene-schema/scene.ts';

export interface Box {
  readonly w: number;
  readonly h: number;
}

/**
 * The frame that a source is made for: the scene or the OBS canvas. A missing width counts as 1920, a missing height as
 * 1080.
 */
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

/** Stands for the frame's whole width or height, since every box is cut to its frame. */
const ALL = Infinity;

/** Sizes of new sources, and the resolutions at which the widgets' pages render. */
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
 * Widgets whose page was laid out for an older source size. Text in older sources keeps its size because of this table.
 */
export const WIDGET_DESIGN_FRAMES: Partial<Readonly<Record<WidgetType, Box>>> = { 'now-playing': { w: 520, h: 200 } };

/** Lists scale their text by the width alone: a shorter box shows fewer rows, not smaller text. */
export const WIDGET_SCALE_AXES: Partial<Readonly<Record<WidgetType, 'w'>>> = {
  'chat-box': 'w',
  'event-list': 'w',
  leaderboard: 'w',
  'stream-labels': 'w',
};

/** Widgets whose sound must be routed into OBS: otherwise the streamer hears it, but the viewers don't. */
export const WIDGET_SOURCE_AUDIO: ReadonlySet<unknown> = new Set<WidgetType>(['song-player']);
export const OVERLAY_KIND_AUDIO: ReadonlySet<unknown> = new Set(['alert', 'tts']);

export const OVERLAY_SOURCE_NAMES = { alert: 'Vesk Alerts', tts: 'Vesk TTS' } as const;
export const OVERLAY_SOURCE_WIDGET_PREFIX = 'Vesk ';

/**
 * The style that OBS gives a new browser source. Overlays always get it, since any other style changes how their page
 * scales.
 */
export const DEFAULT_BROWSER_CSS = 'body { background-color: rgba(0, 0, 0, 0); margin: 0px auto; overflow: hidden; }';

export function widgetSourceDims(type: unknown, frame?: FrameSize): Box {
  return fitInto(frame, lookUp(WIDGET_SOURCE_DIMS, type) ?? WIDGET_SOURCE_DEFAULT);
}

/**
 * The size that the widget's page was laid out for. The page scales its text by how much the source's size differs from
 * it.
 */
export function widgetDesignFrame(type: unknown, frame?: FrameSize): Box {
  const listed = lookUp(WIDGET_DESIGN_FRAMES, type);
  return listed ? fitInto(frame, listed) : widgetSourceDims(type, frame);
}

/** "min": the page scales its text by the smaller of two ratios, that of the widths and that of the heights. */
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
 * The OBS input name of an overlay. It has the widget's id and not the name that the streamer gave the widget, so that
 * the source is still found after a renaming.
 */
export function overlaySourceName(kind: unknown, widgetId?: unknown, type?: unknown): string {
  if (kind === 'alert' || kind === 'tts') return OVERLAY_SOURCE_NAMES[kind];
  return `${OVERLAY_SOURCE_WIDGET_PREFIX}${widgetTypeLabel(type)} (${asText(finiteNumber(widgetId) ?? 'x')})`;
}

/** Only the table's own keys count: "constructor" is no widget. */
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
