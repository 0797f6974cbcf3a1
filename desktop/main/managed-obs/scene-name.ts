/**
 * Names the scenes that the app makes in OBS, one for each scene of the service, and recognises them by their names.
 */
import { asText } from '#shared/outside-data.ts';

export const SCENE_PREFIX = 'VeskStream';
/**
 * Matches the names of the service's scenes in OBS. Some PCs still have scenes with names such as "ReruDudi-7", which
 * the app must find and not build a second time.
 */
export const MANAGED_SCENE_RE = /^(?:ReruDudi|VeskStream)-([0-9]+)$/;

/**
 * The name of a scene that earlier versions of the app made in OBS. The service has no such scene, so the app removes
 * the scene from OBS.
 */
export const STUDIO_SCENE_NAME = 'VeskStream-Studio';
export const LEGACY_STUDIO_SCENE_NAME = 'ReruDudi-Studio';

/**
 * The name of a scene that the app adds to OBS and removes at once, to test OBS or to make it save. No list of scenes
 * may show it.
 */
export const PROBE_SCENE = '__zorv_mutate_probe__';

/**
 * The names of scenes that OBS or the app makes by itself. "Scene" is the empty scene that every new OBS has. If the
 * streamer has added something to "Scene", that scene counts as the streamer's own.
 */
export const ARTIFACT_SCENES: ReadonlySet<string> = new Set([
  'Scene',
  PROBE_SCENE,
  LEGACY_STUDIO_SCENE_NAME,
  STUDIO_SCENE_NAME,
]);

export function sceneNameForId(id: number | string): string {
  return `${SCENE_PREFIX}-${id}`;
}

/**
 * Reads the id of a scene of the service from the scene's name in OBS. The id stays a text, because it may have leading
 * zeros.
 */
export function parseManagedSceneId(name: unknown): string | undefined {
  return MANAGED_SCENE_RE.exec(asText(name))?.[1];
}

export function isManagedSceneName(name: unknown): boolean {
  return parseManagedSceneId(name) !== undefined;
}

/**
 * Returns whether a scene or an input is one that the app adds to OBS only for a moment. OBS may have added a number to
 * its name.
 */
export function isInternalProbe(name: unknown): boolean {
  return /zorv_(?:devicelist|mutate)_probe/.test(asText(name));
}
