/**
 * The one continuous program that sources and cards are spliced into. Picture and sound have a clock each, and whatever
 * comes in, the time stamps on both only rise.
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

/** Sound and picture of one source never lie further apart. */
const MAX_LAG_MS = 3000;
/** A source on air is never silent for longer: the program has left it by then. */
const MAX_LEAP_MS = 10_000;
/** Once the picture has gone on for so long, its sound alone has set its clock anew. */
const PICTURE_GOES_ON_MS = 1000;

/** Whether a decoder can start with this video tag. The program is H.264 from beginning to end. */
export function isRealKeyframe(payload: Uint8Array): boolean {
  const { codec, keyframe, sequenceHeader } = classifyVideo(payload);
  return codec === 'avc' && keyframe && !sequenceHeader && payload.length > NO_PICTURE_BYTES;
}

export class ProgramOutput {
  readonly #emit: (tag: FlvTag) => void;
  readonly #last = { video: -1, audio: -1 };
  /** Added to a source's time stamps to get the program's. One for both kinds keeps sound and picture in step. */
  #offset: number | undefined = 0;
  /** Sound that has left the clock of its picture: since when, and what is added to its time stamps instead. */
  #strayed: { readonly since: number; offset: number } | undefined;

  constructor(emit: (tag: FlvTag) => void) {
    this.#emit = emit;
  }

  /** The latest time stamp that has gone out. */
  get clock(): number {
    return Math.max(this.#last.video, this.#last.audio);
  }

  /** Goes on with a source right after what has gone out: its headers, then what it stamps `timestamp` or later. */
  splice(timestamp: number, headers: SequenceHeaders): void {
    this.#offset = this.clock + 1 - timestamp;
    this.#strayed = undefined;
    if (headers.video) this.send('video', headers.video, timestamp);
    if (headers.audio) this.send('audio', headers.audio, timestamp);
  }

  /** Goes on with a source right after what has gone out, whatever tag of it comes first. */
  spliceAtNextTag(): void {
    this.#offset = undefined;
  }

  /** A tag of the source on air, with the source's own time stamp. */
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

  /** A tag for this time of the program, or the first free one after it. */
  sendAt(kind: TagKind, payload: Uint8Array, programTime: number): void {
    const timestamp = Math.max(programTime, this.#last[kind] + 1);
    this.#last[kind] = timestamp;
    this.#emit({ kind, payload, timestamp });
  }

  /** Whether a picture of the source on air goes on from what went out. If not, the source has set its clock anew. */
  isContinuedBy(timestamp: number): boolean {
    return this.#offset === undefined || this.#isContinuedAt('video', timestamp + this.#offset);
  }

  #isContinuedAt(kind: TagKind, programTime: number): boolean {
    return this.#last[kind] - programTime <= MAX_LAG_MS && programTime - this.clock <= MAX_LEAP_MS;
  }
}
