/**
 * Decides when the program goes to the streamer's "be right back" scene and back. This is for a studio that still sends
 * a picture while its live source has been gone for some seconds.
 */

export type BrbTarget = 'live' | 'brb';

export interface BrbState {
  /** The scene on air now. Anything but "brb" counts as the live scene. */
  readonly current: unknown;
  readonly brbEnabled: unknown;
  /** Undefined or null while the streamer has chosen no "be right back" scene. */
  readonly brbSceneId?: string | number | null | undefined;
  readonly activeHealthy: boolean;
  /** How long `activeHealthy` has had its present value. */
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
