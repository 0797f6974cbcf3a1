/** A chat message is one line of JSON in the file of its month. The service's other software uses the same format. */
import { asText, finiteNumber, idText, isDeeperThan, isRecord, listOf, parseJson, recordOf } from '../outside-data.ts';

export interface ChatArchiveRow {
  /** Empty if the service has given no id. */
  readonly messageId: string;
  readonly viewerId: string;
  readonly viewerName: string;
  readonly text: string;
  readonly kind: string;
  readonly meta: unknown;
  /** When the message was written, in milliseconds since 1970. */
  readonly ts: number;
}

/** Real messages have a few levels. A message with thousands of levels can't be written as JSON. */
const MAX_LEVELS = 100;

/** Leaves out messages that are nested too deeply, since they would keep all others from being stored. */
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

/** Undefined if the line was cut off or holds no message. */
export function parseRow(line: Uint8Array): Readonly<Record<string, unknown>> | undefined {
  const row = parseJson(decoder.decode(line));
  return isRecord(row) ? row : undefined;
}

const decoder = new TextDecoder('utf-8', { ignoreBOM: true });

/** A month such as "2026-05". It is in UTC, so that a message is stored in the same file on every PC. */
export function monthKey(ts: unknown): string {
  const date = new Date(finiteNumber(ts) ?? 0);
  return Number.isNaN(date.getTime())
    ? monthKey(0)
    : `${date.getUTCFullYear()}-${String(date.getUTCMonth() + 1).padStart(2, '0')}`;
}
