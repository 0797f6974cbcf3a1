/**
 * Reads and changes two settings of a scene: whether it is for a landscape or a portrait picture, and whether the
 * streamer can edit it only in OBS.
 */
import type { SceneCanvasId, UncheckedScene } from './scene.ts';

/** Tells whether the scene is for a landscape or a portrait picture. An unknown value counts as landscape. */
export function sceneCanvasId(scene: Pick<UncheckedScene, 'canvas'> | null | undefined): SceneCanvasId {
  return scene?.canvas === 'portrait' ? 'portrait' : 'landscape';
}

export function isLiveManaged(scene: Pick<UncheckedScene, 'liveManaged'> | null | undefined): boolean {
  return scene?.liveManaged === true;
}

/**
 * Returns a copy of the scene. If `on` is true, the copy is marked as a scene that the streamer can edit only in OBS.
 * Otherwise, the copy has no such mark.
 */
export function setLiveManaged(scene: UncheckedScene | null | undefined, on: boolean): UncheckedScene {
  if (on) return { ...scene, liveManaged: true };
  const { liveManaged: _cleared, ...rest } = scene ?? {};
  return rest;
}
