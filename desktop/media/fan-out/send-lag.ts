/** Measures how far a destination is behind the program. Their clocks begin at different times but run equally fast. */

/** Viewers are even later: the system's send buffers hold about two more seconds, which ffmpeg can't see. */
const LATE_MS = 8000;
const IN_TIME_MS = 2000;
/** Seconds without lag until a destination counts as in time, since a skipped part removes the lag only briefly. */
const CAUGHT_UP_AFTER_SEC = 10;

export class SendLag {
  /** Viewers see the program too late and will miss parts, until the destination has caught up. */
  isLate = false;
  #programMs: number | undefined;
  /** Smallest difference seen between the program's clock and ffmpeg's: the difference without any lag. */
  #leastAheadMs = Infinity;
  #inTimeSec = 0;

  /** Call it once a second, with the position of the program and the time that ffmpeg says it has sent. */
  note(programMs: number | undefined, sentMs: number): void {
    // Compares with the position a second ago: ffmpeg reports late, and a source that resumes makes the program leap.
    const dueMs = this.#programMs;
    this.#programMs = programMs;
    if (programMs === undefined || sentMs < 0) return;
    // The difference is known even before ffmpeg sends, since ffmpeg has already begun to read.
    this.#leastAheadMs = Math.min(this.#leastAheadMs, programMs - sentMs);
    if (dueMs === undefined || sentMs === 0) return;
    const lagMs = dueMs - sentMs - this.#leastAheadMs;
    this.#inTimeSec = lagMs <= IN_TIME_MS ? this.#inTimeSec + 1 : 0;
    this.isLate = lagMs >= LATE_MS || (this.isLate && this.#inTimeSec < CAUGHT_UP_AFTER_SEC);
  }
}
