/** Measures the bitrate of a program by its own time stamps. */
import type { FlvTag } from '../flv.ts';

/** Long enough for the size of key frames to even out. */
const WINDOW_MS = 5000;

export class BitrateMeter {
  /** The bitrate of the last full window. */
  kbps: number | undefined;
  #since: number | undefined;
  #bytes = 0;

  add({ payload, timestamp }: Pick<FlvTag, 'payload' | 'timestamp'>): void {
    const elapsedMs = timestamp - (this.#since ?? timestamp);
    const isAnotherClock = elapsedMs < -WINDOW_MS || elapsedMs > 2 * WINDOW_MS;
    if (elapsedMs >= WINDOW_MS && !isAnotherClock) this.kbps = Math.round((this.#bytes * 8) / elapsedMs);
    if (this.#since === undefined || elapsedMs >= WINDOW_MS || isAnotherClock) {
      this.#since = timestamp;
      this.#bytes = 0;
    }
    this.#bytes += payload.length;
  }
}
