/** A source is live while data comes from it, even if its picture is black or frozen. */

export interface HealthSample {
  /** When the source last sent a frame or sound, in milliseconds since 1970. */
  readonly lastTagAt: number;
  /** Over the last two seconds. */
  readonly bitrateKbps: number;
  readonly keyframeIntervalMs: number;
  /** The highest bitrate measured so far, to which the source seems to be set. */
  readonly declaredBitrate?: number | undefined;
  /** The time that is expected between two key frames. Undefined before the first key frame. */
  readonly declaredIntervalMs?: number | undefined;
}

export const TAG_STALE_MS = 1500;

export function isHealthy(sample: HealthSample | undefined, now: number): boolean {
  return sample !== undefined && now - sample.lastTagAt < TAG_STALE_MS;
}
