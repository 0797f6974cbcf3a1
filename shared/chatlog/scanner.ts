/**
 * Memory that holds one piece of a file, and looks through it many bytes at a time. Places in the piece count from its
 * first byte.
 */
import { SCAN_CODE } from './scan-code.ts';

/** Of this size a piece stays in the processor's own cache. */
export const PIECE_BYTES = 128 * 1024;
/** 16 bytes and their masks, as scan.wat explains them. */
export const PATTERN_BYTES = 32;

const PATTERNS_AT = 0;
const PIECE_AT = 1024;
const MAX_PATTERNS = PIECE_AT / PATTERN_BYTES;
/** What stands behind the piece is read along with its last bytes. */
const SLACK_BYTES = 64;
const PAGE_BYTES = 64 * 1024;

interface ScanCode {
  readonly memory: WebAssembly.Memory;
  readonly find: (pattern: number, at: number, end: number) => number;
  readonly hash: (at: number, end: number) => number;
  readonly ids: (at: number, end: number, out: number) => readonly [at: number, out: number];
}

export interface Scanner {
  /** Memory for a piece of that many bytes. Whatever it held before is gone. */
  readonly room: (bytes: number) => Uint8Array;
  readonly setPatterns: (patterns: readonly Uint8Array[]) => void;
  /** The next place from `at` on where one of the patterns may stand; `end` when there is none, or when none is set. */
  readonly find: (at: number, end: number) => number;
  /**
   * Reads the message ids of whole lines as hashes, until `end` or a line that somebody has to look at; answers where.
   * The lines are gone afterwards.
   */
  readonly idHashes: (at: number, end: number) => { readonly hashes: Float64Array; readonly at: number };
  /** The hash of a message id. The piece is gone afterwards. */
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
      // As it stands in a line: there the hash is made of the bytes between the quotes.
      const written = JSON.stringify(messageId).slice(1, -1);
      const { written: length } = encoder.encodeInto(written, room(3 * written.length));
      return hash(PIECE_AT, PIECE_AT + length);
    },
  };
}
