/** Names the first error in a scene. A source may lie outside the picture, and two sources may have the same id. */
import { asText, isHttpsUrl, isRecord, isWritten } from '../outside-data.ts';
import {
  MAX_DEVICE_ID_LEN,
  MAX_OVERLAY_TOKEN_LEN,
  SCENE_CANVAS_IDS,
  SOURCE_TYPES,
  type SceneEnv,
  type UncheckedScene,
  type UncheckedSource,
} from './scene.ts';

export type SceneValidity = { readonly ok: true } | { readonly ok: false; readonly error: string };

type Fault = string | undefined;

export function validateScene(scene: unknown): SceneValidity {
  const error = sceneFault(scene);
  return error === undefined ? { ok: true } : { ok: false, error };
}

/** `_env` makes no difference: a source that can't be shown in the cloud studio or on the PC is still valid. */
export function validateSceneForEnv(scene: unknown, _env?: SceneEnv): SceneValidity {
  return validateScene(scene);
}

function sceneFault(scene: unknown): Fault {
  if (typeof scene !== 'object' || scene === null) return 'scene must be an object';
  const { version, canvas, liveManaged, sources, canvases, audio }: UncheckedScene = scene;
  if (version !== 1) return 'unsupported scene version';
  if (has(scene, 'canvas') && !isOneOf(SCENE_CANVAS_IDS, canvas)) {
    return `scene.canvas must be one of: ${SCENE_CANVAS_IDS.join(', ')}`;
  }
  if (has(scene, 'liveManaged') && liveManaged !== true) {
    return 'scene.liveManaged, if present, must be the boolean true';
  }
  if (!Array.isArray(sources) || sources.length === 0) return 'scene.sources must be a non-empty array';

  const canvasIds = new Set<unknown>();
  if (has(scene, 'canvases')) {
    if (!Array.isArray(canvases)) return 'scene.canvases must be an array';
    for (const each of canvases) {
      const fault = canvasFault(each, canvasIds);
      if (fault !== undefined) return fault;
    }
  }
  for (const source of sources) {
    const fault = sourceFault(source, canvasIds);
    if (fault !== undefined) return fault;
  }
  if (!isRecord(audio) || typeof audio.micLevel !== 'number' || typeof audio.overlayLevel !== 'number') {
    return 'scene.audio needs numeric micLevel + overlayLevel';
  }
  return undefined;
}

/** Adds the id of a valid canvas to `declared`. */
function canvasFault(canvas: unknown, declared: Set<unknown>): Fault {
  if (!isRecord(canvas) || !isFilled(canvas.id)) return 'each canvas needs a string id';
  const { id } = canvas;
  for (const key of ['w', 'h'] as const) {
    if (!Number.isFinite(canvas[key])) return `canvas ${id} ${key} must be a number`;
  }
  if (!isOneOf(SCENE_CANVAS_IDS, canvas.orientation)) {
    return `canvas ${id} orientation must be 'landscape' or 'portrait'`;
  }
  if (declared.has(id)) return `duplicate canvas id: ${id}`;
  declared.add(id);
  return undefined;
}

function sourceFault(source: unknown, canvasIds: ReadonlySet<unknown>): Fault {
  if (!isRecord(source) || !isFilled(source.id)) return 'each source needs a string id';
  const name = `source ${source.id}`;
  return (
    bindingFault(source, name, canvasIds) ??
    typeFault(source, name) ??
    placementFault(source, name) ??
    contentFault(source, name)
  );
}

/** Checks what refers to other things: to a source in OBS, a camera or a canvas. */
function bindingFault(source: UncheckedSource, name: string, canvasIds: ReadonlySet<unknown>): Fault {
  const { obsName, deviceId, canvasId } = source;
  if (has(source, 'obsName') && typeof obsName !== 'string') return `${name} obsName must be a string`;
  if (has(source, 'deviceId')) {
    if (!isWritten(deviceId)) return `${name} deviceId must be a non-empty string`;
    if (deviceId.length > MAX_DEVICE_ID_LEN) return `${name} deviceId too long`;
  }
  if (has(source, 'canvasId')) {
    if (typeof canvasId !== 'string') return `${name} canvasId must be a string`;
    if (!canvasIds.has(canvasId)) return `${name} canvasId references unknown canvas: ${canvasId}`;
  }
  return undefined;
}

function typeFault(source: UncheckedSource, name: string): Fault {
  const { type, obsKind, nativeSettings } = source;
  if (!isOneOf(SOURCE_TYPES, type)) return `bad source type: ${asText(type)}`;
  if (type === 'studio-input' && has(source, 'deviceId')) {
    return `${name} studio-input must not have a deviceId (use a camera for a local device)`;
  }
  if (type === 'obs-native') {
    if (has(source, 'obsKind') && typeof obsKind !== 'string') return `${name} obsKind must be a string`;
    if (has(source, 'nativeSettings') && nativeSettings !== null && !isRecord(nativeSettings)) {
      return `${name} nativeSettings must be an object`;
    }
  }
  return undefined;
}

function placementFault(source: UncheckedSource, name: string): Fault {
  if (has(source, 'rerouteAudio') && source.rerouteAudio !== true) {
    return `${name} rerouteAudio, if present, must be the boolean true`;
  }
  for (const key of ['x', 'y', 'w', 'h', 'z'] as const) {
    if (!Number.isFinite(source[key])) return `${name} ${key} must be a number`;
  }
  return typeof source.visible === 'boolean' ? undefined : `${name} visible must be boolean`;
}

function contentFault(source: UncheckedSource, name: string): Fault {
  switch (source.type) {
    case 'browser':
      if (!isFilled(source.url)) return `${name} needs a url`;
      return isHttpsUrl(source.url) ? undefined : `browser ${name} url must be https`;
    case 'image':
      return isFilled(source.url) ? undefined : `${name} needs a url`;
    case 'text':
      if (!isWritten(source.text)) return `text ${name} needs non-empty text`;
      return isRecord(source.style) ? undefined : `text ${name} needs a style object`;
    case 'alert':
    case 'widget':
    case 'tts':
    case 'music-player':
      if (!isWritten(source.overlayToken)) return `${source.type} ${name} needs a non-empty overlayToken`;
      if (source.overlayToken.length > MAX_OVERLAY_TOKEN_LEN) return `${name} overlayToken too long`;
      if (has(source, 'widgetId') && typeof source.widgetId !== 'number') return `${name} widgetId must be a number`;
      return undefined;
    default:
      return undefined;
  }
}

/** A field with the value null also counts as contained. */
function has(source: UncheckedSource | UncheckedScene, key: keyof UncheckedSource | keyof UncheckedScene): boolean {
  return Object.hasOwn(source, key);
}

function isOneOf<T>(choices: readonly T[], value: unknown): value is T {
  return choices.some((choice) => choice === value);
}

function isFilled(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}
