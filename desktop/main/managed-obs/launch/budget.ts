/** How long and how often a launch tries to reach an OBS that has only just started. */

export interface Budget {
  /**
   * True for the first of two attempts. It soon gives up an OBS that ignores changes, which only a restart can cure.
   */
  readonly isColdFast: boolean;
  readonly readyLooks: number;
  /** How many times a failed step is repeated, when the app builds a scene or switches to the active scene. */
  readonly retries: number;
  /** The time limit of each request in these steps. */
  readonly timeoutMs: number;
}

export const COLD_FAST: Budget = { isColdFast: true, readyLooks: 6, retries: 2, timeoutMs: 2500 };
export const PATIENT: Budget = { isColdFast: false, readyLooks: 24, retries: 15, timeoutMs: 2500 };
/** With the plugin for the vertical canvas, a just-started OBS stays busy for longer. */
export const PATIENT_WITH_PLUGIN: Budget = { ...PATIENT, readyLooks: 40, timeoutMs: 9000 };
