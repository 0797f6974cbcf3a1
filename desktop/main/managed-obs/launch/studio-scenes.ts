/** Which of the service's scenes the running OBS has. Empty while it shows the streamer's own collections. */
import type { SceneId } from '#protocol/bridge-records.ts';
import type { ItemIds } from '../scene-build/build-scene.ts';

export interface StudioScene {
  /** Its name in OBS. */
  readonly name: string;
  /** The items that can be shown and hidden. */
  readonly items: ItemIds;
}

/** In the order in which they were built. A number and its digits as text are different scenes. */
export type StudioScenes = Map<SceneId, StudioScene>;
