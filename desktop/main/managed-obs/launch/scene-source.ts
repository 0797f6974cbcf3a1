/** Decides whose scenes the managed OBS opens. */
import type { ManagedScenesState } from '../profile/local-scenes.ts';

/**
 * "model": the service's scenes. "copy-local": scenes that are now copied from the streamer's own OBS. "authoritative":
 * scenes that were copied earlier, and may have been edited in the managed OBS since.
 */
export type SceneSource = 'authoritative' | 'copy-local' | 'model';

export interface SceneSourceFacts {
  /** True when the scenes of the streamer's own OBS may be used at all. */
  readonly localFlag: boolean;
  /** True when OBS loads its scenes from files, false when the app builds them in the running OBS. */
  readonly diskLoad: boolean;
  /** True when the streamer's own OBS has scenes that can be copied. */
  readonly localScenesActive: boolean;
  readonly managedState: ManagedScenesState;
}

export function armSceneSource({
  localFlag,
  diskLoad,
  localScenesActive,
  managedState,
}: SceneSourceFacts): SceneSource {
  if (!localFlag) return 'model';
  if (diskLoad && managedState.seeded && managedState.hasCollections) return 'authoritative';
  return localScenesActive ? 'copy-local' : 'model';
}
