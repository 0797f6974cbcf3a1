/**
 * Measures how late a destination gets the program. The clocks of the program and of ffmpeg begin at different times,
 * but run at the same speed.
 */

/** Viewers are about two seconds further behind, because the system also buffers data. */
const LATE_MS = 8000;
const IN_TIME_MS = 2000;
/** A shorter time would prove nothing: a slow destination also keeps up for a moment after it has skipped a part. */
const CAUGHT_UP_AFTER_SEC = 10;

export class SendLag {
  /** Whether the streamer has to be warned. */
  isLate = false;
  #programMs: number | undefined;
  /** The smallest difference seen between the two clocks. A larger difference means that the destination is behind. */
  #leastAheadMs = Infinity;
  #inTimeSec = 0;

  /** Called once a second. `sentMs` tells how much of the program ffmpeg has sent. */
  note(programMs: number | undefined, sentMs: number): void {
    // ffmpeg reports its progress late, so it is compared with the program's timestamp from one second ago.
    const dueMs = this.#programMs;
    this.#programMs = programMs;
    if (programMs === undefined || sentMs < 0) return;
    // The app assumes that ffmpeg was on time when the difference was smallest.
    this.#leastAheadMs = Math.min(this.#leastAheadMs, programMs - sentMs);
    if (dueMs === undefined || sentMs === 0) return;
    const lagMs = dueMs - sentMs - this.#leastAheadMs;
    this.#inTimeSec = lagMs <= IN_TIME_MS ? this.#inTimeSec + 1 : 0;
    this.isLate = lagMs >= LATE_MS || (this.isLate && this.#inTimeSec < CAUGHT_UP_AFTER_SEC);
  }
}
