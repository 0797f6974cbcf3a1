/**
 * Measures how late a destination gets the program. Compares the program's clock with ffmpeg's clock, which begins at
 * another time but runs at the same speed.
 */

/**
 * How far a destination may fall behind before the streamer is warned. Viewers are about two seconds further behind,
 * because the system also buffers data.
 */
const LATE_MS = 8000;
const IN_TIME_MS = 2000;
/**
 * The warning about a slow destination ends when the destination has kept up with the program for this many seconds. A
 * shorter time would prove nothing, because a slow destination also keeps up for a moment after it has skipped a part
 * of the program.
 */
const CAUGHT_UP_AFTER_SEC = 10;

export class SendLag {
  /** Whether the destination is so far behind the program that the streamer has to be warned. */
  isLate = false;
  #programMs: number | undefined;
  /**
   * The smallest difference seen between the program's clock and ffmpeg's clock. A larger difference means that the
   * destination is behind.
   */
  #leastAheadMs = Infinity;
  #inTimeSec = 0;

  /**
   * Called once a second. `programMs` is the latest timestamp of the program, and `sentMs` tells how much of the
   * program ffmpeg has sent, in milliseconds.
   */
  note(programMs: number | undefined, sentMs: number): void {
    // `#programMs` still holds the program's timestamp from one second ago. The app compares ffmpeg's progress with
    // this older timestamp, because ffmpeg reports its progress late.
    const dueMs = this.#programMs;
    this.#programMs = programMs;
    if (programMs === undefined || sentMs < 0) return;
    // The timestamps of the program and of ffmpeg begin at different values, so they differ even when ffmpeg is on
    // time. The app assumes that ffmpeg was on time when the difference was smallest.
    this.#leastAheadMs = Math.min(this.#leastAheadMs, programMs - sentMs);
    if (dueMs === undefined || sentMs === 0) return;
    const lagMs = dueMs - sentMs - this.#leastAheadMs;
    this.#inTimeSec = lagMs <= IN_TIME_MS ? this.#inTimeSec + 1 : 0;
    this.isLate = lagMs >= LATE_MS || (this.isLate && this.#inTimeSec < CAUGHT_UP_AFTER_SEC);
  }
}
