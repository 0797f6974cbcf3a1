/** Cuts a log file into lines while the game still writes it: an unfinished line waits for its end. */

const MAX_LINE_BYTES = 524_288;

const LINE_FEED = 0x0a;

export interface LogLines {
  readonly write: (bytes: Buffer) => void;
  /** Forgets an unfinished line. Call this before `write` gets bytes from another place in the log. */
  readonly reset: () => void;
  /** Like `reset`, and counts the lines from 0 again. */
  readonly restart: () => void;
  /** Empty lines don't count. */
  readonly count: () => number;
  readonly overflows: () => number;
}

export function createLogLines(onLine: (line: string) => void): LogLines {
  let begun: Buffer = Buffer.alloc(0);
  /** Whether the rest of a line that is too long is still to be dropped. */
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
      // Only up to the end of a line, so that no character is cut in two.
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
