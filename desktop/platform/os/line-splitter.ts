/** Puts text that arrives in pieces back together into whole lines. */

/** Far longer than any program's message; bounds the memory for text without a line end. */
const MAX_LINE_LENGTH = 16_384;

export interface LineSplitter {
  write(text: string): void;
  /** Hands out the last line, which may lack its line end. */
  end(): void;
}

/** Calls `onLine` with every line that isn't blank, trimmed. One that is too long is left out. */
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
        // A line that is cut short could end in half a secret, which no mask recognises.
        isTooLong ||= line.length + piece.length > MAX_LINE_LENGTH;
        line = isTooLong ? '' : line + piece;
      }
    },
    end,
  };
}
