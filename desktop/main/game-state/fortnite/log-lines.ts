/** Cuts a growing log into lines. A piece of a line is never taken for a whole one. */

/** The most that is kept of a line whose end hasn't been written yet. */
const MAX_LINE_BYTES = 524_288;

const LINE_FEED = 0x0a;

export interface LogLines {
  readonly write: (bytes: Buffer) => void;
  /** Forgets a line that has only begun: what follows belongs to something else. */
  readonly reset: () => void;
  /** Also counts from 0. */
  readonly restart: () => void;
  /** Lines that hold anything. */
  readonly count: () => number;
  readonly overflows: () => number;
}

export function createLogLines(onLine: (line: string) => void): LogLines {
  let begun: Buffer = Buffer.alloc(0);
  /** The rest of a line that was too long is still to come. */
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
      // Decoded up to a line end, where no character is cut in two.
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
