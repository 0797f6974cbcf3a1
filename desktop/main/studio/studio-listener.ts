/** Tells other features when the studio begins and ends, for example the features for its scenes and overlays. */
import type { ServiceStatus } from '../service-link/index.ts';
import type { RunningStudio } from './studio-obs.ts';

/**
 * The functions that the app calls to tell a feature what the studio does, for example that the studio has begun. The
 * studio doesn't wait for work that these functions begin.
 */
export interface StudioListener {
  readonly began: (studio: RunningStudio) => void;
  /**
   * Called just before the app ends OBS, while OBS still answers requests. Also called after a crash, when OBS no
   * longer answers.
   */
  readonly ending: () => void;
  readonly ended: () => void;
  /** Called with each status that the service sends while the studio runs. */
  readonly follow?: (status: ServiceStatus) => void;
  /** Called when the switcher shows another of the streamer's sources. */
  readonly sourceChanged?: (slot: string) => void;
}
