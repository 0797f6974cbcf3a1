/** An archived chat message, in the form of a line in a month file. Another program writes the same lines. */
import { asText, finiteNumber, idText, isDeeperThan, isRecord, listOf, parseJson, recordOf } from '../outside-data.ts';

export interface ChatArchiveRow {
  /** Empty when the service gave none. */
  readonly messageId: string;
  readonly viewerId: string;
  readonly viewerName: string;
  readonly text: string;
  readonly kind: string;
  readonly meta: unknown;
  /** Milliseconds since the epoch. */
  readonly ts: number;
}

/**
 * Real rows are nested a few levels deep. A row with thousands of levels can't be written or passed to another thread.
 */
const MAX_LEVELS = 100;

/**
 * Leaves out rows that are nested too deeply: one such row would keep all rows of the same answer out of the archive.
 */
export function storableRows(rows: unknown): readonly Readonly<Record<string, unknown>>[] {
  return listOf(rows)
    .filter(isRecord)
    .filter((row) => !isDeeperThan(MAX_LEVELS, row));
}

export function archiveRow(incoming: unknown): ChatArchiveRow {
  const { messageId, viewerId, viewerName, text, kind, meta, ts } = recordOf(incoming);
  const filled = (value: unknown) => (value ? asText(value) : '');
  return {
    messageId: idText(messageId) ?? '',
    viewerId: filled(viewerId),
    viewerName: filled(viewerName),
    text: filled(text),
    kind: filled(kind) || 'msg',
    meta: meta || {},
    ts: finiteNumber(ts) ?? 0,
  };
}

/** Undefined if the line was cut off or isn't a row. */
export function parseRow(line: Uint8Array): Readonly<Record<string, unknown>> | undefined {
  const row = parseJson(decoder.decode(line));
  return isRecord(row) ? row : undefined;
}

const decoder = new TextDecoder('utf-8', { ignoreBOM: true });

/** The calendar month in UTC, so that a row lands in the same file on every PC. */
export function monthKey(ts: unknown): string {
  const date = new Date(finiteNumber(ts) ?? 0);
  return Number.isNaN(date.getTime())
    ? monthKey(0)
    : `${date.getUTCFullYear()}-${String(date.getUTCMonth() + 1).padStart(2, '0')}`;
}
