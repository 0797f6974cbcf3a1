/** Holds a piece of a file in memory and searches many of its bytes at a time with WebAssembly. */
import { SCAN_CODE } from './scan-code.ts';

/** A piece of this size fits into the processor's cache. */
export const PIECE_BYTES = 128 * 1024;
/** 16 bytes to find, followed by 16 bytes that tell which bits to compare. */
export const PATTERN_BYTES = 32;

const PATTERNS_AT = 0;
const PIECE_AT = 1024;
const MAX_PATTERNS = PIECE_AT / PATTERN_BYTES;
/** How far the WebAssembly code may read beyond the end of the piece. */
const SLACK_BYTES = 64;
const PAGE_BYTES = 64 * 1024;

interface ScanCode {
  readonly memory: WebAssembly.Memory;
  readonly find: (pattern: number, at: number, end: number) => number;
  readonly hash: (at: number, end: number) => number;
  readonly ids: (at: number, end: number, out: number) => readonly [at: number, out: number];
}

export interface Scanner {
  /** Returns memory for a piece of a file. The previous piece is overwritten. */
  readonly room: (bytes: number) => Uint8Array;
  readonly setPatterns: (patterns: readonly Uint8Array[]) => void;
  /** Returns the first position from `at` on where one of the patterns may match, or `end` if there is none. */
  readonly find: (at: number, end: number) => number;
  /**
   * Returns a hash of each message's id. Stops at a line whose id can't be found without parsing the line, and returns
   * the position of this line as `at`. The hashes overwrite the lines in memory.
   */
  readonly idHashes: (at: number, end: number) => { readonly hashes: Float64Array; readonly at: number };
  /** Overwrites the piece of a file in memory, so call this only when that piece is no longer needed. */
  readonly hashOf: (messageId: string) => number;
}

export function createScanner(): Scanner {
  const bytes = Uint8Array.from(atob(SCAN_CODE), (char) => char.charCodeAt(0));
  const code = new WebAssembly.Instance(new WebAssembly.Module(bytes)).exports as unknown as ScanCode;
  const { memory, find, hash, ids } = code;
  const encoder = new TextEncoder();
  let patternCount = 0;

  const room = (size: number) => {
    const missing = PIECE_AT + size + SLACK_BYTES - memory.buffer.byteLength;
    if (missing > 0) memory.grow(Math.ceil(missing / PAGE_BYTES));
    return new Uint8Array(memory.buffer, PIECE_AT, size);
  };

  return {
    room,
    setPatterns(patterns) {
      if (patterns.length > MAX_PATTERNS) throw new Error('too many patterns');
      patternCount = patterns.length;
      const place = new Uint8Array(memory.buffer, PATTERNS_AT, PIECE_AT);
      for (const [index, pattern] of patterns.entries()) place.set(pattern, index * PATTERN_BYTES);
    },
    find(at, end) {
      let next = PIECE_AT + end;
      for (let index = 0; index < patternCount; index++) {
        next = Math.min(next, find(PATTERNS_AT + index * PATTERN_BYTES, PIECE_AT + at, next));
      }
      return next - PIECE_AT;
    },
    idHashes(at, end) {
      const [stop, out] = ids(PIECE_AT + at, PIECE_AT + end, PIECE_AT);
      return { hashes: new Float64Array(memory.buffer, PIECE_AT, (out - PIECE_AT) / 8), at: stop - PIECE_AT };
    },
    hashOf(messageId) {
      // The id needs JSON's escapes, because `idHashes` computes the hashes from the text of the file.
      const written = JSON.stringify(messageId).slice(1, -1);
      const { written: length } = encoder.encodeInto(written, room(3 * written.length));
      return hash(PIECE_AT, PIECE_AT + length);
    },
  };
}
