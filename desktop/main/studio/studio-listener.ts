/**
 * Tells other features about the running studio, such as the features for its scenes, its overlays and the window of
 * OBS.
 */
import type { ServiceStatus } from '../service-link/index.ts';
import type { RunningStudio } from './studio-obs.ts';

/** Called for one studio at a time. Each function has to return at once, since the studio doesn't wait for it. */
export interface StudioListener {
  readonly began: (studio: RunningStudio) => void;
  /** Called when OBS is about to end, also when the app quits. OBS still answers, unless it has died. */
  readonly ending: () => void;
  readonly ended: () => void;
  /** Called with each status of the service while the studio runs. */
  readonly follow?: (status: ServiceStatus) => void;
  /** Called when the switcher shows another of the streamer's sources. */
  readonly sourceChanged?: (slot: string) => void;
}
