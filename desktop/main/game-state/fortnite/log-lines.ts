/** Cuts a growing log into lines. A piece of a line is never taken for a whole one. */

/** The most that is kept of a line whose end hasn't been written yet. */
const MAX_LINE_BYTES = 524_288;

const LINE_FEED = 0x0a;

export interface LogLines {
  readonly write: (bytes: Buffer) => void;
  /** Forgets an unfinished line: the next bytes come from another place in the log. */
  readonly reset: () => void;
  /** Like `reset`, and starts to count from 0. */
  readonly restart: () => void;
  /** How many lines were read, without empty ones. */
  readonly count: () => number;
  readonly overflows: () => number;
}

export function createLogLines(onLine: (line: string) => void): LogLines {
  let begun: Buffer = Buffer.alloc(0);
  /** True until the end of a line that is dropped because it's too long. */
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
      // The bytes are decoded up to a line end, so that no character is cut in two.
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
