/** The service's scenes that the studio's OBS has: none if OBS runs scenes copied from the streamer's own OBS. */
import type { SceneId } from '#protocol/bridge-records.ts';
import type { ItemIds } from '../scene-build/build-scene.ts';

/** In the order in which the scenes were built. The ids are as the service sent them: 7 and "7" are different keys. */
export type StudioScenes = Map<SceneId, ItemIds>;
