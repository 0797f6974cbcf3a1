/** Whether the studio shows the live scene or, after its source has been gone for some seconds, "be right back". */

export type BrbTarget = 'live' | 'brb';

export interface BrbState {
  /** Every value except "brb" counts as the live scene. */
  readonly current: unknown;
  readonly brbEnabled: unknown;
  readonly brbSceneId?: string | number | null | undefined;
  readonly activeHealthy: boolean;
  /** For how many milliseconds `activeHealthy` has had its value. */
  readonly sinceMs?: unknown;
}

export interface BrbTiming {
  readonly enterMs?: unknown;
  readonly restoreMs?: unknown;
}

export interface BrbDecision {
  readonly target: BrbTarget;
  readonly changed: boolean;
}

export const DEFAULT_ENTER_MS = 4000;
export const DEFAULT_RESTORE_MS = 2000;

export function decideBrb(state: BrbState, timing: BrbTiming = {}): BrbDecision {
  const current = state.current === 'brb' ? 'brb' : 'live';
  const target = isSetUp(state) ? turn(current, state, timing) : 'live';
  return { target, changed: target !== current };
}

function isSetUp({ brbEnabled, brbSceneId }: BrbState): boolean {
  return Boolean(brbEnabled) && brbSceneId != null;
}

function turn(current: BrbTarget, { activeHealthy, sinceMs }: BrbState, timing: BrbTiming): BrbTarget {
  const heldMs = numberOr(sinceMs, 0);
  if (current === 'live') {
    return !activeHealthy && heldMs >= numberOr(timing.enterMs, DEFAULT_ENTER_MS) ? 'brb' : 'live';
  }
  return activeHealthy && heldMs >= numberOr(timing.restoreMs, DEFAULT_RESTORE_MS) ? 'live' : 'brb';
}

function numberOr(value: unknown, fallback: number): number {
  return typeof value === 'number' ? value : fallback;
}
