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

/** The scenes in the order in which the app built them. The scene ids 7 and "7" belong to different scenes. */
export type StudioScenes = Map<SceneId, StudioScene>;
