/** Joins sources and cards into one continuous program, in which the timestamps of pictures and sound always rise. */
import { classifyVideo, type FlvTag } from './flv.ts';

export type TagKind = FlvTag['kind'];

/** The headers that a player needs before the first key frame of a source. */
export interface SequenceHeaders {
  readonly video?: Uint8Array | undefined;
  readonly audio?: Uint8Array | undefined;
}

/** An encoder that stops sends a message of at most this size, marked as a key frame, but without a picture. */
const NO_PICTURE_BYTES = 32;

/** If the timestamps of a source jump back further, the source has reset its clock. */
const MAX_LAG_MS = 3000;
/**
 * A larger step ahead also means that the source has reset its clock. It can't be a pause, because a source that pauses
 * for so long is taken off air.
 */
const MAX_LEAP_MS = 10_000;
/** If the timestamps of the sound jump, and the picture goes on for this long, only the sound has reset its clock. */
const PICTURE_GOES_ON_MS = 1000;

/** Whether viewers can begin to watch at this frame. The program is always in H.264. */
export function isRealKeyframe(payload: Uint8Array): boolean {
  const { codec, keyframe, sequenceHeader } = classifyVideo(payload);
  return codec === 'avc' && keyframe && !sequenceHeader && payload.length > NO_PICTURE_BYTES;
}

export class ProgramOutput {
  readonly #emit: (tag: FlvTag) => void;
  readonly #last = { video: -1, audio: -1 };
  /** Leads from a source's timestamps to the program's. Sound and picture share it, so that they stay in step. */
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

  /** Lets a source continue the program without a gap. `timestamp` is the source's own timestamp of the next data. */
  splice(timestamp: number, headers: SequenceHeaders): void {
    this.#offset = this.clock + 1 - timestamp;
    this.#strayed = undefined;
    if (headers.video) this.send('video', headers.video, timestamp);
    if (headers.audio) this.send('audio', headers.audio, timestamp);
  }

  /** Like `splice`, but for a source whose next timestamp is still unknown. */
  spliceAtNextTag(): void {
    this.#offset = undefined;
  }

  /** `timestamp` is the source's own timestamp. */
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

  /** If data of the same kind was already sent for this time or later, uses the next higher timestamp. */
  sendAt(kind: TagKind, payload: Uint8Array, programTime: number): void {
    const timestamp = Math.max(programTime, this.#last[kind] + 1);
    this.#last[kind] = timestamp;
    this.#emit({ kind, payload, timestamp });
  }

  /** Whether a picture with this timestamp continues the program. If not, the source has reset its clock. */
  isContinuedBy(timestamp: number): boolean {
    return this.#offset === undefined || this.#isContinuedAt('video', timestamp + this.#offset);
  }

  #isContinuedAt(kind: TagKind, programTime: number): boolean {
    return this.#last[kind] - programTime <= MAX_LAG_MS && programTime - this.clock <= MAX_LEAP_MS;
  }
}
