/**
 * Adds chat messages to the file of a channel and month, each message only once. Before that, it reads what other
 * programs have added to the file.
 */
import { isMissing } from '../json-file.ts';
import { idText } from '../outside-data.ts';
import { openFile, type ArchiveFs, type OpenFile } from './files.ts';
import { parseRow, type ChatArchiveRow } from './row.ts';
import { PIECE_BYTES, type Scanner } from './scanner.ts';

const LINE_FEED = 10;

export class MonthFile {
  /**
   * A hash of each message's id, because a million hashes take 8 MB and a million ids 100 MB. If two ids have the same
   * hash, one of the two messages is lost. That happens once in 18,000 very busy months.
   */
  #hashes = new Float64Array(1024);
  #count = 0;
  /** The position after the last whole line that was read. */
  #readTo = 0;
  /** Whether the file's last line has no line feed, as after a crash. */
  #isLineOpen = false;

  constructor(
    private readonly fs: ArchiveFs,
    private readonly scanner: Scanner,
    private readonly path: string,
  ) {}

  /** Returns how many messages were new. After an error, the file may hold some of them. */
  append(rows: readonly ChatArchiveRow[]): number {
    this.#readGained();
    const fresh = this.#withoutKnown(rows);
    if (fresh.length === 0) return 0;
    // The blank marks a line that a crash may have cut off, so that it is checked for errors when it is read.
    const ending = this.#isLineOpen ? ' \n' : '';
    const lines = fresh.map((row) => `${JSON.stringify(row)}\n`).join('');
    this.fs.appendFileSync(this.path, ending + lines, { flush: true });
    return fresh.length;
  }

  #withoutKnown(rows: readonly ChatArchiveRow[]): readonly ChatArchiveRow[] {
    const byHash = new Map<number, ChatArchiveRow>();
    for (const row of rows) {
      if (!row.messageId) continue;
      const hash = this.scanner.hashOf(row.messageId);
      if (!byHash.has(hash)) byHash.set(hash, row);
    }
    // Mostly, the last 16 bits of a stored hash already show that it isn't the hash of a new message. Comparing them is
    // faster than looking up each whole hash.
    const lastBits = new Uint8Array(2 ** 16);
    for (const hash of byHash.keys()) lastBits[hash & 0xffff] = 1;
    for (let index = 0; index < this.#count; index++) {
      const hash = this.#hashes[index]!;
      if (lastBits[hash & 0xffff]) byHash.delete(hash);
    }
    const fresh = new Set(byHash.values());
    return rows.filter((row) => !row.messageId || fresh.has(row));
  }

  #readGained(): void {
    const file = this.#open();
    try {
      const size = file?.size ?? 0;
      // Somebody has deleted or changed the file, so the whole file is read again.
      if (size < this.#readTo) this.#count = this.#readTo = 0;
      this.#isLineOpen = false;
      if (file) this.#readFrom(file);
    } finally {
      file?.close();
    }
  }

  #open(): OpenFile | undefined {
    try {
      return openFile(this.fs, this.path);
    } catch (error) {
      if (isMissing(error)) return undefined;
      throw error;
    }
  }

  #readFrom(file: OpenFile): void {
    for (let room = PIECE_BYTES; this.#readTo < file.size;) {
      const piece = file.read(this.scanner.room(room), this.#readTo);
      const end = piece.lastIndexOf(LINE_FEED) + 1;
      if (end > 0) {
        this.#noteLines(piece, end);
        this.#readTo += end;
      } else if (piece.length === room) {
        // The line is longer than the piece, so the next attempt reads twice as much.
        room *= 2;
      } else {
        // The last line has no line feed yet, but may hold a whole message. The next `append` reads it again.
        this.#isLineOpen = piece.length > 0;
        this.#noteIds([messageIdOf(piece)]);
        return;
      }
    }
  }

  #noteLines(piece: Uint8Array, end: number): void {
    const others: string[] = [];
    for (let at = 0; at < end; at++) {
      const read = this.scanner.idHashes(at, end);
      this.#note(read.hashes);
      if (read.at >= end) break;
      at = piece.indexOf(LINE_FEED, read.at);
      others.push(messageIdOf(piece.subarray(read.at, at)));
    }
    this.#noteIds(others);
  }

  #noteIds(messageIds: readonly string[]): void {
    this.#note(Float64Array.from(messageIds.filter(Boolean), this.scanner.hashOf));
  }

  #note(hashes: Float64Array): void {
    const count = this.#count + hashes.length;
    if (count > this.#hashes.length) {
      const larger = new Float64Array(2 * count);
      larger.set(this.#hashes);
      this.#hashes = larger;
    }
    this.#hashes.set(hashes, this.#count);
    this.#count = count;
  }
}

function messageIdOf(line: Uint8Array): string {
  return idText(parseRow(line)?.messageId) ?? '';
}
