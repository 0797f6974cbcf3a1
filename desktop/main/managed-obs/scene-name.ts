/** Names the app's scenes in the managed OBS, one for each scene of the service, and recognises them by name. */
import { asText } from '#shared/outside-data.ts';

export const SCENE_PREFIX = 'VeskStream';
/** Some PCs still have scenes named "ReruDudi-…", which must be found, not built twice. */
export const MANAGED_SCENE_RE = /^(?:ReruDudi|VeskStream)-([0-9]+)$/;

/** The scene to fall back on where none of the service's is at hand. */
export const STUDIO_SCENE_NAME = 'VeskStream-Studio';
export const LEGACY_STUDIO_SCENE_NAME = 'ReruDudi-Studio';

/** Comes and goes at once, to see whether OBS takes changes or to make it save. No list of scenes may show it. */
export const PROBE_SCENE = '__zorv_mutate_probe__';

/** Scenes that are of use only while OBS starts. "Scene" is the empty one that OBS makes for itself. */
export const ARTIFACT_SCENES: ReadonlySet<string> = new Set([
  'Scene',
  PROBE_SCENE,
  LEGACY_STUDIO_SCENE_NAME,
  STUDIO_SCENE_NAME,
]);

export function sceneNameForId(id: number | string): string {
  return `${SCENE_PREFIX}-${id}`;
}

/** The digits as the name has them: text, leading zeros kept. */
export function parseManagedSceneId(name: unknown): string | undefined {
  return MANAGED_SCENE_RE.exec(asText(name))?.[1];
}

export function isManagedSceneName(name: unknown): boolean {
  return parseManagedSceneId(name) !== undefined;
}

/** Scenes and inputs that the app makes for a moment. OBS may have added a number to the name. */
export function isInternalProbe(name: unknown): boolean {
  return /zorv_(?:devicelist|mutate)_probe/.test(asText(name));
}
