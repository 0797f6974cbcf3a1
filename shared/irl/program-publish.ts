/**
 * Sends the program to the app's own server. Begins a new stream when the picture's size or the sound's codec changes,
 * or when the first sound comes late, because platforms can't play such a change within one stream.
 */
import { haveSameSize } from '../streaming/canvas.ts';
import { audioHeaderAfter, classifyAudio, classifyVideo, pictureSizeIn, type FlvTag } from './flv.ts';
import { isRealKeyframe } from './program-output.ts';
import type { CompositeCanvas } from './source-switcher.ts';

/** Its address is set when the publisher is created. */
export interface ProgramPublisher {
  startPush(): void;
  pushVideo(payload: Uint8Array, timestamp: number): void;
  pushAudio(payload: Uint8Array, timestamp: number): void;
  stop(): void;
}

/** If the first sound comes later than this, the destinations have already begun without sound. */
const SOUND_DUE_MS = 3000;

export class ProgramPublish {
  readonly #open: () => ProgramPublisher;
  #publisher: ProgramPublisher | undefined;
  #size: CompositeCanvas | undefined;
  #videoHeader: Uint8Array | undefined;
  #audioHeader: Uint8Array | undefined;
  /** The timestamp of the first picture in the current stream. */
  #beganAt: number | undefined;
  /** The sound with which the current stream began, or "none" if it began without sound. */
  #codec: string | undefined;
  /** Since the last key frame. There can be two codecs for a moment, when the program changes to another source. */
  readonly #latestCodecs = new Set<string>();

  constructor(open: () => ProgramPublisher) {
    this.#open = open;
    this.#begin();
  }

  send({ kind, payload, timestamp }: FlvTag): void {
    if (kind === 'audio') {
      this.#audioHeader = audioHeaderAfter(this.#audioHeader, payload);
      if (payload.length > 0) this.#noteCodec(classifyAudio(payload).codec, timestamp);
      this.#publisher?.pushAudio(payload, timestamp);
    } else {
      if (classifyVideo(payload).sequenceHeader) this.#videoHeader = payload;
      this.#goOnIn(pictureSizeIn(payload));
      if (isRealKeyframe(payload)) this.#goOnWithSound(timestamp);
      this.#publisher?.pushVideo(payload, timestamp);
    }
  }

  stop(): void {
    this.#publisher?.stop();
    this.#publisher = undefined;
  }

  #begin(): void {
    this.#publisher?.stop();
    this.#publisher = this.#open();
    this.#publisher.startPush();
    this.#beganAt = undefined;
    this.#codec = undefined;
    this.#latestCodecs.clear();
  }

  #goOnIn(size: CompositeCanvas | undefined): void {
    if (!size || !this.#publisher) return;
    const isOther = this.#size && !haveSameSize(size, this.#size);
    this.#size = size;
    if (isOther) this.#begin();
  }

  #noteCodec(codec: string, timestamp: number): void {
    const isLate = this.#beganAt !== undefined && timestamp - this.#beganAt > SOUND_DUE_MS;
    this.#codec ??= isLate ? 'none' : codec;
    this.#latestCodecs.add(codec);
  }

  #goOnWithSound(timestamp: number): void {
    const [codec, ...others] = this.#latestCodecs;
    this.#latestCodecs.clear();
    if (codec && codec !== this.#codec && others.length === 0 && this.#publisher) {
      this.#begin();
      this.#codec = codec;
      if (this.#videoHeader) this.#publisher.pushVideo(this.#videoHeader, timestamp);
      if (this.#audioHeader) this.#publisher.pushAudio(this.#audioHeader, timestamp);
    }
    this.#beganAt ??= timestamp;
  }
}
