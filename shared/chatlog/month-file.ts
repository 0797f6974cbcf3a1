/**
 * Adds rows to a channel's month file, each message once. Before each addition it reads the lines that are new in the
 * file, since another program may have written them.
 */
import { isMissing } from '../json-file.ts';
import { idText } from '../outside-data.ts';
import { openFile, type ArchiveFs, type OpenFile } from './files.ts';
import { parseRow, type ChatArchiveRow } from './row.ts';
import { PIECE_BYTES, type Scanner } from './scanner.ts';

const LINE_FEED = 10;

export class MonthFile {
  /**
   * Hashes of the message ids in the file: a million hashes take 8 MB, a million ids 100 MB. If two ids have the same
   * hash, one message is lost, which happens once in 18,000 months with a million messages each.
   */
  #hashes = new Float64Array(1024);
  #count = 0;
  /** The position after the last whole line that was read. */
  #readTo = 0;
  /** Whether the file ends in a line without a line feed, because a write was cut off. */
  #isLineOpen = false;

  constructor(
    private readonly fs: ArchiveFs,
    private readonly scanner: Scanner,
    private readonly path: string,
  ) {}

  /**
   * Returns how many rows were new. Throws if the file can't be read or written; some of the rows may then be in the
   * file.
   */
  append(rows: readonly ChatArchiveRow[]): number {
    this.#readGained();
    const fresh = this.#withoutKnown(rows);
    if (fresh.length === 0) return 0;
    // A cut-off line may end in a brace, as whole lines do. The blank after the brace tells the scanner that this line
    // has to be parsed.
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
    // Comparing the last bits rules out most hashes of the file, which is quicker than looking each of them up in the
    // map.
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
      // A file that got shorter was deleted or changed by the user, so it's read again from its start.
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
        room *= 2; // The line is longer than the piece.
      } else {
        // A line without a line feed may still hold a whole row. It's read again once the line feed is there.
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
