/** Searches a month of a channel's chat from the end of its file, in pieces, and parses only lines that may match. */
import { asText } from '../outside-data.ts';
import type { OpenFile } from './files.ts';
import { patternsOf } from './patterns.ts';
import { parseRow } from './row.ts';
import { PIECE_BYTES, type Scanner } from './scanner.ts';

const LINE_FEED = 10;

export interface ChatSearch {
  /** A text that the message must contain, in upper or lower case. If it is empty, every message matches. */
  readonly q: string;
  /** If it is empty, messages of all viewers match. */
  readonly viewerId: string;
}

type Row = Readonly<Record<string, unknown>>;

/** The newest message comes first. */
export function searchMonth(file: OpenFile, scanner: Scanner, search: ChatSearch, limit: number): Row[] {
  const { viewerId } = search;
  const q = search.q.toLowerCase();
  const fits = (row: Row) =>
    (!viewerId || asText(row.viewerId ?? '') === viewerId) &&
    (!q ||
      asText(row.text ?? '')
        .toLowerCase()
        .includes(q));
  const patterns = patternsOf(viewerId || q);
  scanner.setPatterns(patterns);

  const found: Row[] = [];
  let room = PIECE_BYTES;
  for (let end = file.size; end > 0;) {
    const begin = Math.max(0, end - room);
    const piece = file.read(scanner.room(end - begin), begin);
    // If a piece begins in the middle of a line, the whole line is read again with the piece before it.
    const first = begin === 0 ? 0 : piece.indexOf(LINE_FEED) + 1;
    if (begin > 0 && (first === 0 || first === piece.length)) {
      room *= 2;
      continue;
    }
    const find = (at: number) => (patterns.length > 0 ? scanner.find(at, piece.length) : at);
    for (const line of linesOf(piece, first, find).toReversed()) {
      const row = parseRow(line);
      if (row && fits(row)) found.push(row);
      if (found.length >= limit) return found;
    }
    end = begin + first;
  }
  return found;
}

/** Returns every line in which `find` finds something. */
function linesOf(piece: Uint8Array, first: number, find: (at: number) => number): Uint8Array[] {
  const lines: Uint8Array[] = [];
  for (let at = find(first); at < piece.length;) {
    const feed = piece.indexOf(LINE_FEED, at);
    const end = feed < 0 ? piece.length : feed;
    lines.push(piece.subarray(piece.lastIndexOf(LINE_FEED, at) + 1, end));
    at = end + 1 < piece.length ? find(end + 1) : piece.length;
  }
  return lines;
}
