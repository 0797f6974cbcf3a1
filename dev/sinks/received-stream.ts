/** What the stand-in for a streaming platform has received of one broadcast: how much, when, and how it ended. */
import { closeSync, openSync, writeSync } from 'node:fs';
import type { MediaMessage } from '#platform/rtmp/index.ts';
import { encodeFlvHeader } from '#platform/rtmp/media.ts';

/** The pictures of about a second. */
const LATEST = 30;

/** The video frames or the audio packets of a broadcast. All times are timestamps of the broadcast. */
export class ReceivedTrack {
  messages = 0;
  firstMs: number | undefined;
  lastMs: number | undefined;
  /** Doubles if a frame is lost. */
  longestStepMs = 0;

  add(timestamp: number): void {
    if (this.lastMs !== undefined) this.longestStepMs = Math.max(this.longestStepMs, timestamp - this.lastMs);
    this.firstMs ??= timestamp;
    this.lastMs = timestamp;
    this.messages += 1;
  }
}

/** Neither a stream's headers count nor the 5 bytes with which a publisher ends its video. */
function hasContent({ kind, payload, headerName }: MediaMessage): boolean {
  return headerName === undefined && (kind !== 'video' || payload.length > 5);
}

export interface StreamEnd {
  readonly at: number;
  /** The app has announced the end (`unpublished`), or the connection broke (`dropped`). */
  readonly how: 'unpublished' | 'dropped';
}

export class ReceivedStream {
  readonly startedAt = Date.now();
  readonly video = new ReceivedTrack();
  readonly audio = new ReceivedTrack();
  keyFrames = 0;
  /** When each picture arrived, in milliseconds since the epoch. */
  readonly pictureTimes: number[] = [];
  bytes = 0;
  end: StreamEnd | undefined;
  /** How late the latest pictures arrived, compared with their timestamps. */
  #lateness: number[] = [];
  #leastLateness = Infinity;
  #lastAt = this.startedAt;
  #longestSilenceMs = 0;
  readonly #recording: number | undefined;

  constructor(
    /** As `/app/key`. */
    readonly path: string,
    /** An FLV file with the broadcast. It is complete when the broadcast has ended. */
    readonly file?: string,
  ) {
    if (!file) return;
    this.#recording = openSync(file, 'w');
    writeSync(this.#recording, encodeFlvHeader(true, true));
  }

  /** The time since the last message counts, too. */
  get longestSilenceMs(): number {
    return Math.max(this.#longestSilenceMs, (this.end?.at ?? Date.now()) - this.#lastAt);
  }

  /** How much later viewers see the program than before. A delay that the sender has made up for doesn't count. */
  get behindMs(): number {
    return Math.min(...this.#lateness) - this.#leastLateness;
  }

  add(message: MediaMessage): void {
    this.#longestSilenceMs = this.longestSilenceMs;
    this.#lastAt = Date.now();
    this.bytes += message.payload.length;
    if (message.kind !== 'data' && hasContent(message)) {
      this[message.kind].add(message.timestamp);
      if (message.isKeyframe) this.keyFrames += 1;
      if (message.kind === 'video') {
        this.pictureTimes.push(this.#lastAt);
        this.#lateness = [...this.#lateness, this.#lastAt - message.timestamp].slice(-LATEST);
        this.#leastLateness = Math.min(this.#leastLateness, ...this.#lateness);
      }
    }
    if (this.#recording !== undefined) writeSync(this.#recording, message.flv);
  }

  finish(how: StreamEnd['how']): void {
    this.end = { at: Date.now(), how };
    if (this.#recording !== undefined) closeSync(this.#recording);
  }
}
