/**
 * Stores the chat of the streamer's channels on this PC, because the service keeps it only for a while. Other programs
 * of the service use the same files, so their format must not change.
 */
import { errorText } from '../error-text.ts';
import { isMissing } from '../json-file.ts';
import { asText, finiteNumber } from '../outside-data.ts';
import { createChannelStates, type OnFailure } from './channel-states.ts';
import { openFile, type ArchiveFs, type OpenFile } from './files.ts';
import { MonthFile } from './month-file.ts';
import { searchMonth, type ChatSearch } from './month-search.ts';
import { channelFolder, joinPath } from './paths.ts';
import { currentPid } from './process-id.ts';
import { archiveRow, monthKey, storableRows, type ChatArchiveRow } from './row.ts';
import { createScanner } from './scanner.ts';

export { monthKey } from './row.ts';

const DEFAULT_LIMIT = 100;

export interface ArchiveWorld {
  /** The folder with the chat of the signed-in account. */
  readonly root: string;
  readonly fs: ArchiveFs;
  readonly pid?: number;
  readonly warn?: (line: string) => void;
}

export interface SearchOptions {
  /** A text that the message must contain, in upper or lower case. */
  readonly q?: unknown;
  readonly viewerId?: unknown;
  readonly limit?: unknown;
}

export type ChatArchive = ReturnType<typeof createArchive>;

export function createArchive({ root, fs, pid = currentPid(), warn = () => {} }: ArchiveWorld) {
  if (!root) throw new TypeError('createArchive: { root } is required');
  if (!fs) throw new TypeError('createArchive: { fs } is required');
  const scanner = createScanner();
  const months = new Map<string, MonthFile>();

  const appendToMonth = (folder: string, month: string, rows: readonly ChatArchiveRow[]): number => {
    const path = joinPath(folder, `${month}.jsonl`);
    const file = months.get(path) ?? new MonthFile(fs, scanner, path);
    // If an error interrupts the writing, the next call must read the whole file again.
    months.delete(path);
    fs.mkdirSync(folder, { recursive: true });
    const written = file.append(rows);
    months.set(path, file);
    return written;
  };

  /** The newest month comes first. */
  const monthsIn = (folder: string): string[] => {
    try {
      const names = fs.readdirSync(folder).filter((name) => name.endsWith('.jsonl'));
      return names
        .toSorted()
        .map((name) => joinPath(folder, name))
        .toReversed();
    } catch (error) {
      if (isMissing(error)) return [];
      throw error;
    }
  };

  const searchPath = (path: string, search: ChatSearch, limit: number): readonly unknown[] => {
    let file: OpenFile | undefined;
    try {
      file = openFile(fs, path);
      return searchMonth(file, scanner, search, limit);
    } catch (error) {
      warn(`[chatlog:archive] ${path} can't be searched: ${errorText(error)}`);
      return [];
    } finally {
      file?.close();
    }
  };

  return {
    ...createChannelStates({ root, fs, pid, warn }),

    /** Stores the messages that the archive doesn't have yet, and returns how many there were. */
    append(platform: unknown, channel: unknown, rows: unknown, onFailure?: OnFailure): number {
      const folder = channelFolder(root, platform, channel);
      if (folder === undefined) return 0;
      let written = 0;
      for (const [month, ofMonth] of byMonth(storableRows(rows).map(archiveRow))) {
        try {
          written += appendToMonth(folder, month, ofMonth);
        } catch (error) {
          warn(`[chatlog:archive] append failed: ${errorText(error)}`);
          onFailure?.(error);
        }
      }
      return written;
    },

    /** The newest message comes first. */
    search(platform: unknown, channel: unknown, { q, viewerId, limit: wanted }: SearchOptions = {}): unknown[] {
      const folder = channelFolder(root, platform, channel);
      const whole = Math.floor(finiteNumber(wanted) ?? 0);
      const limit = whole >= 1 ? whole : DEFAULT_LIMIT;
      const search = { q: asText(q ?? ''), viewerId: asText(viewerId ?? '') };
      let found: unknown[] = [];
      for (const path of folder === undefined ? [] : monthsIn(folder)) {
        if (found.length === limit) break;
        found = found.concat(searchPath(path, search, limit - found.length));
      }
      return found;
    },

    monthKey,
  };
}

function byMonth(rows: readonly ChatArchiveRow[]): ReadonlyMap<string, ChatArchiveRow[]> {
  const months = new Map<string, ChatArchiveRow[]>();
  for (const row of rows) {
    const month = monthKey(row.ts);
    const known = months.get(month);
    if (known) known.push(row);
    else months.set(month, [row]);
  }
  return months;
}
