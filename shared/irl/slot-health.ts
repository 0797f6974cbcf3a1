/** Measures what one source sends. That happens for every frame, so it must not become slower during a long stream. */
import type { HealthSample } from './health.ts';
import { forgiveSample, forgiveTimestamp } from './stall-forgiveness.ts';

const WINDOW_MS = 2000;
/** A bitrate can count as the highest bitrate of a source only if it was measured for at least this long. */
const FULL_WINDOW_MS = 1500;
const ASSUMED_KEYFRAME_INTERVAL_MS = 2000;

export class SlotHealth {
  /** Undefined until the source has sent something, and when the source is known to be gone. */
  sample: HealthSample | undefined;
  /** Undefined before the first key frame, because nothing can be shown until then. */
  #pictureAt: number | undefined;
  #window: { at: number; bytes: number }[] = [];
  #windowBytes = 0;
  #lastKeyframeAt = 0;
  #peakKbps = 0;
  #firstIntervalMs = 0;

  record(now: number, bytes: number, isKeyframe: boolean): void {
    this.#addToWindow(now, bytes);
    const oldestAt = this.#window[0]?.at ?? now;
    const bitrateKbps = Math.round((this.#windowBytes * 8) / WINDOW_MS);
    if (now - oldestAt >= FULL_WINDOW_MS) this.#peakKbps = Math.max(this.#peakKbps, bitrateKbps);
    this.sample = {
      lastTagAt: now,
      bitrateKbps,
      keyframeIntervalMs: this.#intervalAt(now, isKeyframe),
      declaredBitrate: this.#peakKbps || undefined,
      declaredIntervalMs: this.#firstIntervalMs || undefined,
    };
  }

  recordPicture(now: number, isKeyframe: boolean): void {
    if (isKeyframe || this.#pictureAt !== undefined) this.#pictureAt = now;
  }

  /** Newer sound doesn't count, because a source without a picture can't be on air. */
  get pictureSample(): HealthSample | undefined {
    if (!this.sample || this.#pictureAt === undefined) return undefined;
    return { ...this.sample, lastTagAt: Math.min(this.sample.lastTagAt, this.#pictureAt) };
  }

  /** Called for each new stream, of which nothing can be shown before its first key frame. */
  forgetPicture(): void {
    this.#pictureAt = undefined;
  }

  /** The highest bitrate and the first key frame interval stay. */
  forget(): void {
    this.sample = undefined;
    this.forgetPicture();
    this.#window = [];
    this.#windowBytes = 0;
    this.#lastKeyframeAt = 0;
  }

  /** What the app missed while it stood still must not make the source look lost. */
  forgiveStall(stallMs: number, now = Infinity): void {
    this.sample = forgiveSample(this.sample, stallMs, now);
    this.#pictureAt = forgiveTimestamp(this.#pictureAt, stallMs, now);
    this.#lastKeyframeAt = forgiveTimestamp(this.#lastKeyframeAt, stallMs, now);
    for (const entry of this.#window) entry.at = forgiveTimestamp(entry.at, stallMs, now);
  }

  #addToWindow(now: number, bytes: number): void {
    this.#window.push({ at: now, bytes });
    this.#windowBytes += bytes;
    const expired = this.#window.findIndex(({ at }) => now - at <= WINDOW_MS);
    for (const entry of this.#window.splice(0, expired)) this.#windowBytes -= entry.bytes;
  }

  #intervalAt(now: number, isKeyframe: boolean): number {
    const known = this.sample?.keyframeIntervalMs ?? ASSUMED_KEYFRAME_INTERVAL_MS;
    if (!isKeyframe) return known;
    const interval = this.#lastKeyframeAt > 0 ? now - this.#lastKeyframeAt : known;
    this.#lastKeyframeAt = now;
    this.#firstIntervalMs ||= interval;
    return interval;
  }
}
