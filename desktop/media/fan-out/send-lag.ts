/** Measures how far a destination is behind the program. Each has a clock of its own, and only their pace is the same. */

/** The system's buffers, into which nobody can look, hold another two seconds. */
const LATE_MS = 8000;
const IN_TIME_MS = 2000;
/** A destination that has just missed a part is in time only for a moment. */
const CAUGHT_UP_AFTER_SEC = 10;

export class SendLag {
  /** Viewers see the program too late, and will miss a part of it; until the destination has caught up. */
  isLate = false;
  #programMs: number | undefined;
  /** From what was sent to where the program was, when both were closest. */
  #leastAheadMs = Infinity;
  #inTimeSec = 0;

  /** Once a second: how far the program has come, and how much of it ffmpeg says that it has sent. */
  note(programMs: number | undefined, sentMs: number): void {
    // ffmpeg tells a moment late, and the program leaps when a source goes on after a pause.
    const dueMs = this.#programMs;
    this.#programMs = programMs;
    if (programMs === undefined || sentMs < 0) return;
    // Before it sends, ffmpeg has read where it begins.
    this.#leastAheadMs = Math.min(this.#leastAheadMs, programMs - sentMs);
    if (dueMs === undefined || sentMs === 0) return;
    const lagMs = dueMs - sentMs - this.#leastAheadMs;
    this.#inTimeSec = lagMs <= IN_TIME_MS ? this.#inTimeSec + 1 : 0;
    this.isLate = lagMs >= LATE_MS || (this.isLate && this.#inTimeSec < CAUGHT_UP_AFTER_SEC);
  }
}
