/** How patient a launch is with an OBS that has only just started. */

export interface Budget {
  /** The first of two attempts: notices within seconds that this OBS drops all changes, which only a restart cures. */
  readonly isColdFast: boolean;
  readonly readyLooks: number;
  /** Of each step of a scene's build, and of the switch to the active scene. */
  readonly retries: number;
  /** Of each request in them. */
  readonly timeoutMs: number;
}

export const COLD_FAST: Budget = { isColdFast: true, readyLooks: 6, retries: 2, timeoutMs: 2500 };
export const PATIENT: Budget = { isColdFast: false, readyLooks: 24, retries: 15, timeoutMs: 2500 };
/** The vertical canvas keeps OBS busy for longer. */
export const PATIENT_WITH_PLUGIN: Budget = { ...PATIENT, readyLooks: 40, timeoutMs: 9000 };
