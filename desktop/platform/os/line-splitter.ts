/** Puts text that arrives in pieces back together into whole lines. */

/** Limits the memory for text without a line end. The messages of real programs are far shorter. */
const MAX_LINE_LENGTH = 16_384;

export interface LineSplitter {
  write(text: string): void;
  /** Hands out the last line, even if its line end is missing. */
  end(): void;
}

/** Calls `onLine` with each line, trimmed. Blank lines and lines that are too long are left out. */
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
      // A carriage return alone ends a line too: ffmpeg rewrites its status line that way.
      for (const [index, piece] of text.split(/[\r\n]/).entries()) {
        if (index > 0) end();
        // The whole line is dropped: a shortened line could end in half a stream key, which no mask would recognise.
        isTooLong ||= line.length + piece.length > MAX_LINE_LENGTH;
        line = isTooLong ? '' : line + piece;
      }
    },
    end,
  };
}
