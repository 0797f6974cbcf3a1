/**
 * Publishes the program. A picture of another size begins a new publish: the copies and platforms that follow the old
 * one could not show it.
 */
import { pictureSizeIn, type FlvTag } from './flv.ts';
import type { CompositeCanvas } from './source-switcher.ts';

/** Publishes to the URL it was made with. */
export interface ProgramPublisher {
  startPush(): void;
  pushVideo(payload: Uint8Array, timestamp: number): void;
  pushAudio(payload: Uint8Array, timestamp: number): void;
  stop(): void;
}

export class ProgramPublish {
  readonly #open: () => ProgramPublisher;
  #publisher: ProgramPublisher | undefined;
  #size: CompositeCanvas | undefined;

  constructor(open: () => ProgramPublisher) {
    this.#open = open;
    this.#begin();
  }

  send({ kind, payload, timestamp }: FlvTag): void {
    if (kind === 'audio') {
      this.#publisher?.pushAudio(payload, timestamp);
    } else {
      this.#goOnIn(pictureSizeIn(payload));
      this.#publisher?.pushVideo(payload, timestamp);
    }
  }

  /** Ends the publish for good. */
  stop(): void {
    this.#publisher?.stop();
    this.#publisher = undefined;
  }

  #begin(): void {
    this.#publisher = this.#open();
    this.#publisher.startPush();
  }

  #goOnIn(size: CompositeCanvas | undefined): void {
    if (!size || !this.#publisher) return;
    const isOther = this.#size && (size.width !== this.#size.width || size.height !== this.#size.height);
    this.#size = size;
    if (!isOther) return;
    this.#publisher.stop();
    this.#begin();
  }
}
