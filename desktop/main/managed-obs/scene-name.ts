/** Names the OBS scenes that the app makes, one for each scene of the service, and recognises them by name. */
import { asText } from '#shared/outside-data.ts';

export const SCENE_PREFIX = 'VeskStream';
/** Some PCs still have scenes named "ReruDudi-…", which must be found, not built twice. */
export const MANAGED_SCENE_RE = /^(?:ReruDudi|VeskStream)-([0-9]+)$/;

/** The name of the scene that is used where no scene of the service is at hand. */
export const STUDIO_SCENE_NAME = 'VeskStream-Studio';
export const LEGACY_STUDIO_SCENE_NAME = 'ReruDudi-Studio';

/** The app makes this scene and removes it at once, to test OBS or to make OBS save. No list of scenes may show it. */
export const PROBE_SCENE = '__zorv_mutate_probe__';

/** Scenes that are of use only while OBS starts. OBS itself makes the empty "Scene". */
export const ARTIFACT_SCENES: ReadonlySet<string> = new Set([
  'Scene',
  PROBE_SCENE,
  LEGACY_STUDIO_SCENE_NAME,
  STUDIO_SCENE_NAME,
]);

export function sceneNameForId(id: number | string): string {
  return `${SCENE_PREFIX}-${id}`;
}

/** Answers the id as text, because the name may have leading zeros. */
export function parseManagedSceneId(name: unknown): string | undefined {
  return MANAGED_SCENE_RE.exec(asText(name))?.[1];
}

export function isManagedSceneName(name: unknown): boolean {
  return parseManagedSceneId(name) !== undefined;
}

/** Recognises scenes and inputs that the app makes for a moment. OBS may have added a number to their names. */
export function isInternalProbe(name: unknown): boolean {
  return /zorv_(?:devicelist|mutate)_probe/.test(asText(name));
}
