/** Joins text that arrives in pieces, and splits it into whole lines. */

/**
 * Longer lines are dropped, so that text without a line end can't fill the memory. Real programs write far shorter
 * lines.
 */
const MAX_LINE_LENGTH = 16_384;

export interface LineSplitter {
  write(text: string): void;
  /** Must be called at the end of the text. Passes on the last line, even if it has no line end. */
  end(): void;
}

/**
 * Returns a splitter that calls `onLine` with each line, trimmed. Leaves out blank lines and lines that are too long.
 */
export function createLineSplitter(onLine: (line: string) => void): LineSplitter {
  let line = '';
  let isTooLong = false;

  const end = (): void => {
    const text = line.trim();
    line = '';
    isTooLong = false;
    if (text) onLine(text);
  };

  return {
    write(text) {
      // A carriage return also counts as the end of a line, because ffmpeg writes one before it repeats its status
      // line.
      for (const [index, piece] of text.split(/[\r\n]/).entries()) {
        if (index > 0) end();
        // A line that is too long is dropped as a whole. If it were cut off, its end could be half a stream key, which
        // nothing would mask.
        isTooLong ||= line.length + piece.length > MAX_LINE_LENGTH;
        line = isTooLong ? '' : line + piece;
      }
    },
    end,
  };
}
