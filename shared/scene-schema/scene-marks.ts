/** Whether a scene is for a landscape or a portrait picture, and whether the streamer can edit it only in OBS. */
import type { SceneCanvasId, UncheckedScene } from './scene.ts';

export function sceneCanvasId(scene: Pick<UncheckedScene, 'canvas'> | null | undefined): SceneCanvasId {
  return scene?.canvas === 'portrait' ? 'portrait' : 'landscape';
}

export function isLiveManaged(scene: Pick<UncheckedScene, 'liveManaged'> | null | undefined): boolean {
  return scene?.liveManaged === true;
}

export function setLiveManaged(scene: UncheckedScene | null | undefined, on: boolean): UncheckedScene {
  if (on) return { ...scene, liveManaged: true };
  const { liveManaged: _cleared, ...rest } = scene ?? {};
  return rest;
}
