/** One publish that a sink has received: how much came, when, and how it ended. */
import { closeSync, openSync, writeSync } from 'node:fs';
import type { MediaMessage } from '#platform/rtmp/index.ts';
import { encodeFlvHeader } from '#platform/rtmp/media.ts';

/** Counts the pictures or the pieces of sound of a stream. Times are the stream's own timestamps, in ms. */
export class ReceivedTrack {
  messages = 0;
  firstMs: number | undefined;
  lastMs: number | undefined;
  /** The largest step from one timestamp to the next. A lost frame doubles it. */
  longestStepMs = 0;

  add(timestamp: number): void {
    if (this.lastMs !== undefined) this.longestStepMs = Math.max(this.longestStepMs, timestamp - this.lastMs);
    this.firstMs ??= timestamp;
    this.lastMs = timestamp;
    this.messages += 1;
  }
}

/** False for sequence headers, and for the bare 5-byte header by which a publisher ends its video. */
function hasContent({ kind, payload, headerName }: MediaMessage): boolean {
  return headerName === undefined && (kind !== 'video' || payload.length > 5);
}

export interface StreamEnd {
  readonly at: number;
  /** `unpublished` if the publisher announced the end, `dropped` if its connection broke without a word. */
  readonly how: 'unpublished' | 'dropped';
}

export class ReceivedStream {
  readonly startedAt = Date.now();
  readonly video = new ReceivedTrack();
  readonly audio = new ReceivedTrack();
  keyFrames = 0;
  /** When each picture arrived, in ms of the wall clock. */
  readonly pictureTimes: number[] = [];
  bytes = 0;
  end: StreamEnd | undefined;
  #lastAt = this.startedAt;
  #longestSilenceMs = 0;
  readonly #recording: number | undefined;

  constructor(
    /** `/app/key` */
    readonly path: string,
    /** Path of the FLV recording, which is complete as soon as the stream has ended. */
    readonly file?: string,
  ) {
    if (!file) return;
    this.#recording = openSync(file, 'w');
    writeSync(this.#recording, encodeFlvHeader(true, true));
  }

  /** The longest time in which nothing arrived, in ms. While the stream runs, the present silence counts too. */
  get longestSilenceMs(): number {
    return Math.max(this.#longestSilenceMs, (this.end?.at ?? Date.now()) - this.#lastAt);
  }

  add(message: MediaMessage): void {
    this.#longestSilenceMs = this.longestSilenceMs;
    this.#lastAt = Date.now();
    this.bytes += message.payload.length;
    if (message.kind !== 'data' && hasContent(message)) {
      this[message.kind].add(message.timestamp);
      if (message.isKeyframe) this.keyFrames += 1;
      if (message.kind === 'video') this.pictureTimes.push(this.#lastAt);
    }
    if (this.#recording !== undefined) writeSync(this.#recording, message.flv);
  }

  finish(how: StreamEnd['how']): void {
    this.end = { at: Date.now(), how };
    if (this.#recording !== undefined) closeSync(this.#recording);
  }
}
