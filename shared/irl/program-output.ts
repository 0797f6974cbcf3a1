/**
 * Joins sources and cards into one continuous program. Whatever the sources send, the time stamps of the pictures only
 * rise, and so do the time stamps of the sound.
 */
import { classifyVideo, type FlvTag } from './flv.ts';

export type TagKind = FlvTag['kind'];

/** The headers that a decoder needs before a source's first key frame. */
export interface SequenceHeaders {
  readonly video?: Uint8Array | undefined;
  readonly audio?: Uint8Array | undefined;
}

/** An encoder that stops sends a few last bytes that are marked as a key frame but hold no picture. */
const NO_PICTURE_BYTES = 32;

/** The sound and the picture of one source are never further apart than this. */
const MAX_LAG_MS = 3000;
/** A larger leap means that the source has changed its clock, since the program leaves a silent source sooner. */
const MAX_LEAP_MS = 10_000;
/** If the sound's time stamps jump and the picture's go on for this long, only the sound has changed its clock. */
const PICTURE_GOES_ON_MS = 1000;

/** Whether a decoder can start with this video tag. The program is H.264 from beginning to end. */
export function isRealKeyframe(payload: Uint8Array): boolean {
  const { codec, keyframe, sequenceHeader } = classifyVideo(payload);
  return codec === 'avc' && keyframe && !sequenceHeader && payload.length > NO_PICTURE_BYTES;
}

export class ProgramOutput {
  readonly #emit: (tag: FlvTag) => void;
  readonly #last = { video: -1, audio: -1 };
  /**
   * Added to a source's time stamps to get the program's. Sound and picture share one offset, so that they stay in
   * step.
   */
  #offset: number | undefined = 0;
  /**
   * Set while the sound's time stamps don't fit the picture's: since when that is so, and the offset for the sound
   * alone.
   */
  #strayed: { readonly since: number; offset: number } | undefined;

  constructor(emit: (tag: FlvTag) => void) {
    this.#emit = emit;
  }

  /** The latest time stamp that has gone out. */
  get clock(): number {
    return Math.max(this.#last.video, this.#last.audio);
  }

  /**
   * Lets a source continue the program: its headers, and then its tag at `timestamp`, follow right after the last tag
   * that was sent.
   */
  splice(timestamp: number, headers: SequenceHeaders): void {
    this.#offset = this.clock + 1 - timestamp;
    this.#strayed = undefined;
    if (headers.video) this.send('video', headers.video, timestamp);
    if (headers.audio) this.send('audio', headers.audio, timestamp);
  }

  /**
   * Lets a source continue the program right after the last tag that was sent, whatever the source's next time stamp
   * is.
   */
  spliceAtNextTag(): void {
    this.#offset = undefined;
  }

  /** Sends a tag of the source on air, with the source's own time stamp. */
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

  /** Sends a tag at this time of the program, or right after the last tag of its kind if that tag is later. */
  sendAt(kind: TagKind, payload: Uint8Array, programTime: number): void {
    const timestamp = Math.max(programTime, this.#last[kind] + 1);
    this.#last[kind] = timestamp;
    this.#emit({ kind, payload, timestamp });
  }

  /** Whether a picture with this time stamp continues the program. If not, the source has changed its clock. */
  isContinuedBy(timestamp: number): boolean {
    return this.#offset === undefined || this.#isContinuedAt('video', timestamp + this.#offset);
  }

  #isContinuedAt(kind: TagKind, programTime: number): boolean {
    return this.#last[kind] - programTime <= MAX_LAG_MS && programTime - this.clock <= MAX_LEAP_MS;
  }
}
