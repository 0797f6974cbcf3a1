/** Whether a source is live. Only the age of its last media tag decides: a black or still picture is live too. */

export interface HealthSample {
  /** Wall clock in ms of the source's latest video or audio tag. */
  readonly lastTagAt: number;
  /** The bitrate of the last 2 s. */
  readonly bitrateKbps: number;
  readonly keyframeIntervalMs: number;
  /** The highest bitrate that was seen. */
  readonly declaredBitrate?: number | undefined;
  /** The key frame interval at the source's first key frame. */
  readonly declaredIntervalMs?: number | undefined;
}

export const TAG_STALE_MS = 1500;

export function isHealthy(sample: HealthSample | undefined, now: number): boolean {
  return sample !== undefined && now - sample.lastTagAt < TAG_STALE_MS;
}
