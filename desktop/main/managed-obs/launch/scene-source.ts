/** Decides whose scenes the managed OBS opens. */
import type { ManagedScenesState } from '../profile/local-scenes.ts';

/**
 * "copy-local": those of the streamer's OBS, copied now. "authoritative": the managed OBS's own, which were copied once
 * and have been edited since. "model": the service's.
 */
export type SceneSource = 'authoritative' | 'copy-local' | 'model';

export interface SceneSourceFacts {
  /** The streamer's own collections may be used at all. */
  readonly localFlag: boolean;
  /** Scenes reach OBS as files. */
  readonly diskLoad: boolean;
  /** The streamer's OBS has collections. */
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
