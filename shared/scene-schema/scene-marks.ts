/** The two marks on a scene as a whole: which framing it is for, and whether it is edited in the running OBS. */
import type { SceneCanvasId, UncheckedScene } from './scene.ts';

/** An unknown canvas counts as landscape: no other framing exists. */
export function sceneCanvasId(scene: Pick<UncheckedScene, 'canvas'> | null | undefined): SceneCanvasId {
  return scene?.canvas === 'portrait' ? 'portrait' : 'landscape';
}

export function isLiveManaged(scene: Pick<UncheckedScene, 'liveManaged'> | null | undefined): boolean {
  return scene?.liveManaged === true;
}

/**
 * A copy of the scene with or without the mark that it is edited in OBS. Without the mark, the scene is stored exactly
 * as if it had never had one.
 */
export function setLiveManaged(scene: UncheckedScene | null | undefined, on: boolean): UncheckedScene {
  if (on) return { ...scene, liveManaged: true };
  const { liveManaged: _cleared, ...rest } = scene ?? {};
  return rest;
}
