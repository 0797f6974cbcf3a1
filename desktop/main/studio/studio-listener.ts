/** What other features hear of the studio, for example the features for its scenes and overlays. */
import type { ServiceStatus } from '../service-link/index.ts';
import type { ReadyStudio, RunningStudio } from './studio-obs.ts';

/** The studio waits only for `ready`. */
export interface StudioListener {
  /** Called before viewers see the studio. */
  readonly ready?: (studio: ReadyStudio) => Promise<void>;
  readonly began: (studio: RunningStudio) => void;
  /** OBS still answers requests, unless it has crashed. */
  readonly ending: () => void;
  readonly ended: () => void;
  /** Called with each status that the service sends while the studio runs. */
  readonly follow?: (status: ServiceStatus) => void;
  /** Called when the switcher shows another of the streamer's sources. */
  readonly sourceChanged?: (slot: string) => void;
}
