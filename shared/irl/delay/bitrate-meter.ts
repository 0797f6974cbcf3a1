/** Measures the bitrate of a program by the program's own timestamps. */
import type { FlvTag } from '../flv.ts';

/** Key frames are much larger than other frames, so a shorter measurement would vary a lot. */
const WINDOW_MS = 5000;

export class BitrateMeter {
  /** Undefined before the first measurement is complete. */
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
