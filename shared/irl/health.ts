/**
 * Tells whether a source is live. Only the time of its last data counts, so a source with a black or frozen picture is
 * live, too.
 */

export interface HealthSample {
  /** When the source last sent a frame or sound, in milliseconds since 1970. */
  readonly lastTagAt: number;
  /** The bitrate of the source over the last two seconds. */
  readonly bitrateKbps: number;
  readonly keyframeIntervalMs: number;
  /**
   * The bitrate to which the source seems to be set, in kbit/s: the highest bitrate that the app has measured so far.
   */
  readonly declaredBitrate?: number | undefined;
  /**
   * How much time the app expects between two key frames of the source, in milliseconds. Undefined before the source's
   * first key frame.
   */
  readonly declaredIntervalMs?: number | undefined;
}

export const TAG_STALE_MS = 1500;

export function isHealthy(sample: HealthSample | undefined, now: number): boolean {
  return sample !== undefined && now - sample.lastTagAt < TAG_STALE_MS;
}
