/** Converts the service's scenes to the format of OBS's files, with the app's own code. */
import { buildCollection, type ObsCollection, type SceneOps } from '#shared/obs-import/to-collection.ts';
import { compileScene } from '#shared/scene-compile/compile-scene.ts';
import type { Scene } from '#shared/scene-schema/scene.ts';
import { buildObsSceneOps } from '../../desktop/main/managed-obs/scene-build/obs-scene-ops.ts';
import { sceneNameForId } from '../../desktop/main/managed-obs/scene-name.ts';

const video = { width: 1920, height: 1080 };

/**
 * The id goes into the name of the scene and into the prefix of its items, such as `s7-` for 7.
 * Scenes of one collection therefore need different ids.
 */
export function sceneOps(id: number, scene: Scene): SceneOps {
  const { sceneName, ops } = buildObsSceneOps(
    compileScene(scene, 'https://vesk.example'),
    'rtmp://127.0.0.1:1/studio/feed',
    sceneNameForId(id),
    { cameraName: 'studio-cam', idPrefix: `s${id}-`, canvas: video },
  );
  return { obsName: sceneName, ops };
}

/**
 * Uses the same canvas that `sceneOps` has compiled for, so positions and sizes fit the
 * collection.
 */
export function managedCollection(scenes: readonly SceneOps[], activeObsName?: string): ObsCollection {
  return buildCollection({ scenes, video, activeObsName });
}
