/** Stores the program for a short stream delay in memory. */
import { readRecord, type DelaySpool } from './delay-spool.ts';
import type { FlvTag } from '../flv.ts';

/** Enough for about three minutes of a program at 6 Mbit/s. */
export const DEFAULT_MAX_BYTES = 128 * 1024 * 1024;

export class MemoryDelaySpool implements DelaySpool {
  readonly #maxBytes: number;
  #records: { length: number; tag: FlvTag }[] = [];
  #bytes = 0;
  #isDestroyed = false;

  constructor({ maxBytes = DEFAULT_MAX_BYTES }: { maxBytes?: number } = {}) {
    this.#maxBytes = maxBytes;
  }

  append(record: Uint8Array): boolean {
    const hasRoom = this.#bytes + record.length <= this.#maxBytes;
    const tag = hasRoom && !this.#isDestroyed ? readRecord(record) : undefined;
    if (!tag) return false;
    this.#records.push({ length: record.length, tag });
    this.#bytes += record.length;
    return true;
  }

  readInto(ms: number): FlvTag[] {
    const firstLater = this.#records.findIndex(({ tag }) => tag.timestamp > ms);
    const due = this.#records.splice(0, firstLater === -1 ? this.#records.length : firstLater);
    for (const { length } of due) this.#bytes -= length;
    return due.map(({ tag }) => tag);
  }

  bytes(): number {
    return this.#bytes;
  }

  reset(): void {
    this.#records = [];
    this.#bytes = 0;
  }

  destroy(): void {
    this.#isDestroyed = true;
    this.reset();
  }
}
