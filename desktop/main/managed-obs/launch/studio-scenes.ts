/**
 * The service's scenes that the studio's OBS has. There are none when OBS runs scenes that were copied from the
 * streamer's own OBS.
 */
import type { SceneId } from '#protocol/bridge-records.ts';
import type { ItemIds } from '../scene-build/build-scene.ts';

export interface StudioScene {
  /** The scene's name in OBS. */
  readonly name: string;
  /** The ids that OBS gave the scene's items. */
  readonly items: ItemIds;
}

/**
 * The scenes in the order in which the app built them. The ids are kept as the service sent them: the number 7 and the
 * text "7" are different keys.
 */
export type StudioScenes = Map<SceneId, StudioScene>;
