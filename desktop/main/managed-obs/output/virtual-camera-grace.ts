/** Decides when the virtual camera is given back, because nobody has asked for its picture any more. */

export const DEFAULT_VCAM_GRACE_MS = 8000;

export interface VirtualCamUse {
  /** A preview has asked for the camera, and it hasn't been stopped since. */
  readonly wanted: boolean;
  /** When the preview last said that it looks, in milliseconds. */
  readonly lastActiveAt: number;
  readonly now: number;
  readonly graceMs?: number;
}

export function vcamShouldStop({ wanted, lastActiveAt, now, graceMs = DEFAULT_VCAM_GRACE_MS }: VirtualCamUse): boolean {
  return wanted && now - lastActiveAt >= graceMs;
}
