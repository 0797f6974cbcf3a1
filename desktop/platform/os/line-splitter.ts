/** Splits text that arrives in pieces into whole lines. */

/** Longer lines are dropped, so that text without a line end can't fill the memory. */
const MAX_LINE_LENGTH = 16_384;

export interface LineSplitter {
  write(text: string): void;
  /** Passes on the last line, even if it has no line end. */
  end(): void;
}

/** `onLine` gets each line trimmed, but no blank lines. */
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
      // ffmpeg writes a carriage return before it repeats its status line.
      for (const [index, piece] of text.split(/[\r\n]/).entries()) {
        if (index > 0) end();
        // A line that is too long is dropped as a whole: a cut could leave half a stream key, which nothing would mask.
        isTooLong ||= line.length + piece.length > MAX_LINE_LENGTH;
        line = isTooLong ? '' : line + piece;
      }
    },
    end,
  };
}
