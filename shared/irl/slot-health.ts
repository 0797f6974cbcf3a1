/** Measures what one slot receives. It runs for every media message, so its cost must not grow with the stream. */
import type { HealthSample } from './health.ts';
import { forgiveSample, forgiveTimestamp } from './stall-forgiveness.ts';

const WINDOW_MS = 2000;
/** A bitrate counts as the slot's usual rate only if it was measured over at least this much time. */
const FULL_WINDOW_MS = 1500;
const ASSUMED_KEYFRAME_INTERVAL_MS = 2000;

export class SlotHealth {
  /** Undefined until the slot has sent something, and again after it is known to be gone. */
  sample: HealthSample | undefined;
  /**
   * Wall clock in ms of the latest picture; undefined before the first key frame, since nothing can be shown until
   * then.
   */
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

  /** Notes a picture that can go on air. `record` notes that the slot is live, for which it may hear another feed. */
  recordPicture(now: number, isKeyframe: boolean): void {
    if (isKeyframe || this.#pictureAt !== undefined) this.#pictureAt = now;
  }

  /** The latest sample, made as old as the latest picture: a slot that sends only sound can't be on air. */
  get pictureSample(): HealthSample | undefined {
    if (!this.sample || this.#pictureAt === undefined) return undefined;
    return { ...this.sample, lastTagAt: Math.min(this.sample.lastTagAt, this.#pictureAt) };
  }

  /** Call this when a new publish begins: nothing of it can be shown before its first key frame. */
  forgetPicture(): void {
    this.#pictureAt = undefined;
  }

  /** The slot is gone. Its usual rate and key frame interval are kept. */
  forget(): void {
    this.sample = undefined;
    this.forgetPicture();
    this.#window = [];
    this.#windowBytes = 0;
    this.#lastKeyframeAt = 0;
  }

  /** Call this after the process hung for `stallMs`: the media that it missed must not count against the slot. */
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
