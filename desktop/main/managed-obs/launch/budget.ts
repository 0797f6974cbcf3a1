/**
 * The limits for requests to an OBS that has only just started: how often the app repeats them, and how long it waits
 * for an answer.
 */

export interface Budget {
  /**
   * Whether this is the first of two attempts to start OBS. If OBS hangs, the app soon gives up the first attempt,
   * because OBS may work after a restart.
   */
  readonly isColdFast: boolean;
  readonly readyLooks: number;
  /** How many times the app repeats a step that has failed, for example adding a source to a scene. */
  readonly retries: number;
  /** How long the app waits for OBS's answer to each request, in milliseconds. */
  readonly timeoutMs: number;
}

export const COLD_FAST: Budget = { isColdFast: true, readyLooks: 6, retries: 2, timeoutMs: 2500 };
export const PATIENT: Budget = { isColdFast: false, readyLooks: 24, retries: 15, timeoutMs: 2500 };
/**
 * Gives OBS more time if it has the plugin for a vertical picture, because the plugin keeps OBS busy for longer after
 * the start.
 */
export const PATIENT_WITH_PLUGIN: Budget = { ...PATIENT, readyLooks: 40, timeoutMs: 9000 };
