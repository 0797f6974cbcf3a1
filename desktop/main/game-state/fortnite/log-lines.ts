/** Cuts a log file into lines while the game still writes it. An unfinished line is never taken for a whole line. */

/**
 * The longest line of the log that the app keeps while its end hasn't been written yet, in bytes. The app drops a
 * longer line.
 */
const MAX_LINE_BYTES = 524_288;

const LINE_FEED = 0x0a;

export interface LogLines {
  readonly write: (bytes: Buffer) => void;
  /** Forgets an unfinished line of the log. Call this function if the next bytes come from another place in the log. */
  readonly reset: () => void;
  /** Forgets an unfinished line of the log, and counts the lines from 0 again. */
  readonly restart: () => void;
  /** Returns how many lines of the log were read. Empty lines don't count. */
  readonly count: () => number;
  readonly overflows: () => number;
}

export function createLogLines(onLine: (line: string) => void): LogLines {
  let begun: Buffer = Buffer.alloc(0);
  /** Whether the rest of a log line is being dropped, because the line is too long. */
  let isDropping = false;
  let count = 0;
  let overflows = 0;

  function reset(): void {
    begun = Buffer.alloc(0);
    isDropping = false;
  }

  function keep(rest: Buffer): void {
    begun = rest;
    if (rest.length <= MAX_LINE_BYTES) return;
    reset();
    isDropping = true;
    overflows += 1;
    if (overflows === 1) {
      console.log(`[fortnite] a log line past ${MAX_LINE_BYTES} bytes was dropped (this is logged once)`);
    }
  }

  return {
    write(bytes) {
      let fresh = bytes;
      if (isDropping) {
        const end = fresh.indexOf(LINE_FEED);
        if (end < 0) return;
        isDropping = false;
        fresh = fresh.subarray(end + 1);
      }
      const all = begun.length > 0 ? Buffer.concat([begun, fresh]) : fresh;
      const end = all.lastIndexOf(LINE_FEED) + 1;
      // Turns the bytes into text only up to the end of a line, so that no character is cut in two.
      for (const line of all.toString('utf8', 0, end).split('\n')) {
        const text = line.endsWith('\r') ? line.slice(0, -1) : line;
        if (!text) continue;
        count += 1;
        onLine(text);
      }
      keep(all.subarray(end));
    },
    reset,
    restart() {
      reset();
      count = 0;
      overflows = 0;
    },
    count: () => count,
    overflows: () => overflows,
  };
}
