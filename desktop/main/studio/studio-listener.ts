/** What goes with a running studio: its scenes and overlays, the streamer's edits, and the window of its OBS. */
import type { ServiceStatus } from '../service-link/index.ts';
import type { RunningStudio } from './studio-obs.ts';

/** Hears of one studio at a time, and has to return at once: the studio waits for none of it. */
export interface StudioListener {
  readonly began: (studio: RunningStudio) => void;
  /** OBS is about to end, also at quit. It still answers, unless it has died. */
  readonly ending: () => void;
  readonly ended: () => void;
  /** Hears of each status of the service that comes while the studio runs. */
  readonly follow?: (status: ServiceStatus) => void;
  /** The switcher shows another of the streamer's sources. */
  readonly sourceChanged?: (slot: string) => void;
}
