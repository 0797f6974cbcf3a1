/** What the chat archive needs of Node's module `fs`. */

export interface ArchiveFs {
  readonly readFileSync: (path: string, encoding: 'utf8') => string;
  /** With `flush`, the function returns only when the text is on the disk. */
  readonly writeFileSync: (path: string, text: string, options?: { flush?: boolean }) => void;
  readonly appendFileSync: (path: string, text: string, options?: { flush?: boolean }) => void;
  readonly mkdirSync: (path: string, options: { recursive: true }) => unknown;
  readonly readdirSync: (path: string) => string[];
  readonly renameSync: (from: string, to: string) => void;
  readonly rmSync: (path: string, options: { force: true }) => void;

  /** The next four functions read a file piece by piece, because a large file doesn't fit into one JavaScript text. */
  readonly openSync?: (path: string, flags: 'r') => number;
  readonly fstatSync?: (file: number) => { readonly size: number };
  readonly readSync?: (file: number, into: Uint8Array, offset: number, length: number, position: number) => number;
  readonly closeSync?: (file: number) => void;
}

export interface OpenFile {
  readonly size: number;
  /** Fills `into` with the file's content from `position` on, and returns the part that was filled. */
  readonly read: (into: Uint8Array, position: number) => Uint8Array;
  readonly close: () => void;
}

export function openFile(fs: ArchiveFs, path: string): OpenFile {
  const { openSync, fstatSync, readSync, closeSync } = fs;
  if (!openSync || !fstatSync || !readSync || !closeSync) return openWhole(fs, path);
  const file = openSync(path, 'r');
  return {
    size: fstatSync(file).size,
    read(into, position) {
      let filled = 0;
      for (let got = 1; got > 0 && filled < into.length; filled += got) {
        got = readSync(file, into, filled, into.length - filled, position + filled);
      }
      return into.subarray(0, filled);
    },
    close: () => closeSync(file),
  };
}

function openWhole(fs: ArchiveFs, path: string): OpenFile {
  const content = new TextEncoder().encode(fs.readFileSync(path, 'utf8'));
  return {
    size: content.length,
    read(into, position) {
      const part = content.subarray(position, position + into.length);
      into.set(part);
      return into.subarray(0, part.length);
    },
    close() {},
  };
}
