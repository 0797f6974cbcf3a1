/** How long and how often a launch tries to reach an OBS that has only just started. */

export interface Budget {
  /**
   * True for the first of two attempts, which soon gives up an OBS that ignores changes, because only a restart helps.
   */
  readonly isColdFast: boolean;
  readonly readyLooks: number;
  /** How often each step of a scene's build is repeated, and the switch to the active scene. */
  readonly retries: number;
  /** The time limit of each request in these steps. */
  readonly timeoutMs: number;
}

export const COLD_FAST: Budget = { isColdFast: true, readyLooks: 6, retries: 2, timeoutMs: 2500 };
export const PATIENT: Budget = { isColdFast: false, readyLooks: 24, retries: 15, timeoutMs: 2500 };
/** The plugin for the vertical canvas keeps OBS busy for longer. */
export const PATIENT_WITH_PLUGIN: Budget = { ...PATIENT, readyLooks: 40, timeoutMs: 9000 };
