/**
 * Defines how a chat message is stored: as one line of JSON in the file of its month. Other software of the service
 * stores chat messages in the same format.
 */
import { asText, finiteNumber, idText, isDeeperThan, isRecord, listOf, parseJson, recordOf } from '../outside-data.ts';

export interface ChatArchiveRow {
  /** The message's id at the service. Empty if the service has given no id. */
  readonly messageId: string;
  readonly viewerId: string;
  readonly viewerName: string;
  readonly text: string;
  readonly kind: string;
  readonly meta: unknown;
  /** The time at which the message was written, in milliseconds since 1970. */
  readonly ts: number;
}

/**
 * The deepest nesting that a stored message may have. Real messages have a few levels. A message with thousands of
 * levels can't be written as JSON.
 */
const MAX_LEVELS = 100;

/**
 * Removes messages whose data is nested too deeply. If such a message were kept, the app could store none of the
 * messages that the service has sent together with it.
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

/** Parses a line of a chat archive's file. Returns undefined if the line was cut off or holds no message. */
export function parseRow(line: Uint8Array): Readonly<Record<string, unknown>> | undefined {
  const row = parseJson(decoder.decode(line));
  return isRecord(row) ? row : undefined;
}

const decoder = new TextDecoder('utf-8', { ignoreBOM: true });

/**
 * Returns the year and month of a time, such as "2026-05". It uses UTC, so that a message is stored in the same file on
 * every PC.
 */
export function monthKey(ts: unknown): string {
  const date = new Date(finiteNumber(ts) ?? 0);
  return Number.isNaN(date.getTime())
    ? monthKey(0)
    : `${date.getUTCFullYear()}-${String(date.getUTCMonth() + 1).padStart(2, '0')}`;
}
