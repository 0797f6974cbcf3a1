/** Decides whether the studio shows the service's scenes or the scenes of the streamer's own OBS. */
import type { ManagedScenesState } from '../profile/local-scenes.ts';

/**
 * "model": the service's scenes. "copy-local": scenes that are now copied from the streamer's own OBS. "authoritative":
 * scenes that were copied earlier, and may have been edited in the studio since.
 */
export type SceneSource = 'authoritative' | 'copy-local' | 'model';

export interface SceneSourceFacts {
  /** Whether the studio may use the scenes of the streamer's own OBS at all. */
  readonly localFlag: boolean;
  /** Whether OBS loads its scenes from files. If false, the app builds the scenes in the running OBS. */
  readonly diskLoad: boolean;
  /** Whether the streamer's own OBS has scenes for the studio. False once the studio has shown the service's scenes. */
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
