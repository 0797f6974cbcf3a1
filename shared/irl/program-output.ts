/**
 * Joins sources and cards into one continuous program. Whatever the sources send, the timestamps of the program's
 * pictures always rise, and so do the timestamps of its sound.
 */
import { classifyVideo, type FlvTag } from './flv.ts';

export type TagKind = FlvTag['kind'];

/** The headers that a player needs before the first key frame of a source. */
export interface SequenceHeaders {
  readonly video?: Uint8Array | undefined;
  readonly audio?: Uint8Array | undefined;
}

/**
 * A video message of this size or less, in bytes, contains no picture. An encoder that stops sends such a message and
 * marks it as a key frame.
 */
const NO_PICTURE_BYTES = 32;

/**
 * How far the timestamps of a source may jump back, in milliseconds. A larger jump means that the source has reset its
 * clock.
 */
const MAX_LAG_MS = 3000;
/**
 * The largest normal step between two timestamps of a source, in milliseconds. A larger step means that the source has
 * reset its clock. The step can't be a pause, because a source that pauses for so long is taken off air.
 */
const MAX_LEAP_MS = 10_000;
/**
 * If the timestamps of the sound jump and the picture goes on normally for this many milliseconds, only the sound has
 * reset its clock.
 */
const PICTURE_GOES_ON_MS = 1000;

/**
 * Tells whether viewers can begin to watch at this frame. Only frames in H.264 count, because the program is always in
 * H.264.
 */
export function isRealKeyframe(payload: Uint8Array): boolean {
  const { codec, keyframe, sequenceHeader } = classifyVideo(payload);
  return codec === 'avc' && keyframe && !sequenceHeader && payload.length > NO_PICTURE_BYTES;
}

export class ProgramOutput {
  readonly #emit: (tag: FlvTag) => void;
  readonly #last = { video: -1, audio: -1 };
  /**
   * The number that is added to a source's timestamps to get the program's timestamps. Sound and picture share this
   * number, so that they stay in step.
   */
  #offset: number | undefined = 0;
  /**
   * Set once the timestamps of the sound no longer match the picture. `since` is the time at which the mismatch began,
   * and `offset` is added to the timestamps of the sound alone.
   */
  #strayed: { readonly since: number; offset: number } | undefined;

  constructor(emit: (tag: FlvTag) => void) {
    this.#emit = emit;
  }

  /** The latest timestamp in the program. */
  get clock(): number {
    return Math.max(this.#last.video, this.#last.audio);
  }

  /**
   * Lets a source continue the program without a gap, and sends the source's headers first. `timestamp` is the source's
   * own timestamp of the data that comes next.
   */
  splice(timestamp: number, headers: SequenceHeaders): void {
    this.#offset = this.clock + 1 - timestamp;
    this.#strayed = undefined;
    if (headers.video) this.send('video', headers.video, timestamp);
    if (headers.audio) this.send('audio', headers.audio, timestamp);
  }

  /**
   * Lets a source continue the program right after the last data that was sent, whatever the source's next timestamp
   * is.
   */
  spliceAtNextTag(): void {
    this.#offset = undefined;
  }

  /** Sends data of the source on air. `timestamp` is the source's own timestamp. */
  send(kind: TagKind, payload: Uint8Array, timestamp: number): void {
    this.#offset ??= this.clock + 1 - timestamp;
    const isStray = kind === 'audio' && !this.#isContinuedAt(kind, timestamp + this.#offset);
    if (isStray) this.#sendStray(payload, timestamp);
    else this.sendAt(kind, payload, timestamp + this.#offset);
  }

  #sendStray(payload: Uint8Array, timestamp: number): void {
    const sound = (this.#strayed ??= { since: this.clock, offset: 0 });
    if (this.#last.video >= 0 && this.clock - sound.since < PICTURE_GOES_ON_MS) return;
    if (!this.#isContinuedAt('audio', timestamp + sound.offset)) sound.offset = this.clock - timestamp;
    this.sendAt('audio', payload, timestamp + sound.offset);
  }

  /**
   * Sends data with the timestamp `programTime`. If data of the same kind with this or a later timestamp was already
   * sent, uses the next higher timestamp instead.
   */
  sendAt(kind: TagKind, payload: Uint8Array, programTime: number): void {
    const timestamp = Math.max(programTime, this.#last[kind] + 1);
    this.#last[kind] = timestamp;
    this.#emit({ kind, payload, timestamp });
  }

  /** Tells whether a picture with this timestamp continues the program. If not, the source has reset its clock. */
  isContinuedBy(timestamp: number): boolean {
    return this.#offset === undefined || this.#isContinuedAt('video', timestamp + this.#offset);
  }

  #isContinuedAt(kind: TagKind, programTime: number): boolean {
    return this.#last[kind] - programTime <= MAX_LAG_MS && programTime - this.clock <= MAX_LEAP_MS;
  }
}
