/**
 * This file decides whether the studio starts together with the app, and whether the app tries again after a failed
 * start.
 */

export interface LaunchArmContext {
  /** Whether the streamer has chosen in the settings that the studio starts together with the app. */
  readonly enabled?: boolean;
  /**
   * Whether Windows started the app in the tray when the user logged in. The app then has no window that could show a
   * preview.
   */
  readonly startedHidden?: boolean;
  readonly studioAlreadyArmed?: boolean;
}

export interface LaunchArmDecision {
  readonly arm: boolean;
  readonly reason: 'opted-out' | 'hidden-launch' | 'already-armed' | 'arm';
}

export interface ArmResult {
  readonly ok: boolean;
  readonly error?: string;
}

/**
 * How many times the app tries to start the studio if OBS can be reached, but doesn't carry out requests. The number is
 * low, because each attempt restarts OBS.
 */
export const LAUNCH_ARM_DEADLOCK_CAP = 3;
/**
 * How many times the app tries to start the studio. The number is high, because the streamer may still have to sign in.
 */
const MAX_ATTEMPTS = 40;

export function shouldArmObsAtLaunch(context: LaunchArmContext = {}): LaunchArmDecision {
  if (!context.enabled) return { arm: false, reason: 'opted-out' };
  if (context.startedHidden) return { arm: false, reason: 'hidden-launch' };
  if (context.studioAlreadyArmed) return { arm: false, reason: 'already-armed' };
  return { arm: true, reason: 'arm' };
}

/** Returns whether the studio failed to start because OBS ignored a request, although OBS could be reached. */
export function isLaunchArmDeadlock(result: ArmResult | undefined): boolean {
  return hasFailedWith(result, 'timed out') || hasFailedWith(result, 'not accepting mutations');
}

/**
 * Returns whether the start of the studio failed because of OBS, and not for another reason, such as the service or the
 * sign-in.
 */
export function hasObsFailed(result: ArmResult): boolean {
  return hasFailedWith(result, 'obs');
}

/**
 * Returns whether the app should try again to start the studio. `attempt` is the number of the attempt that has just
 * ended with `result`, counted from 1.
 */
export function shouldRetryLaunchArm(
  result: ArmResult | undefined,
  attempt: number,
  maxAttempts = MAX_ATTEMPTS,
): boolean {
  if (result?.ok) return false;
  const isFinal = hasFailedWith(result, 'no scenes') || hasFailedWith(result, 'stop your current broadcast');
  if (isFinal) return false;
  return attempt < (isLaunchArmDeadlock(result) ? LAUNCH_ARM_DEADLOCK_CAP : maxAttempts);
}

function hasFailedWith(result: ArmResult | undefined, words: string): boolean {
  return result?.ok === false && (result.error ?? '').toLowerCase().includes(words);
}
