/** Where the stream delay holds the program. A spool refuses what it can't take; it never throws. */
import { parseFlvFile, writeFlvHeader, type FlvTag } from '../flv.ts';

export interface DelaySpool {
  /** Adds one complete FLV tag (`writeFlvTag`) at the end; false when it doesn't fit or can't be kept. */
  append(record: Uint8Array): boolean;
  /** Takes out the leading run of tags that are due at `ms`, in the order they came in. */
  readInto(ms: number): FlvTag[];
  /** Drops what `readInto` would take out, without reading it. */
  dropUpTo?(ms: number): void;
  /** Bytes of the records held now. */
  bytes(): number;
  /** Drops all that is held; the spool goes on working. */
  reset(): void;
  /** Ends the spool for good. A second call does nothing. */
  destroy(): void;
}

const FILE_HEADER = writeFlvHeader();

/** The length of the tag's record: a header and a size stand around the payload. */
export function recordBytes({ payload }: Pick<FlvTag, 'payload'>): number {
  return payload.length + 15;
}

/** The tag in a record; none when the record is damaged. */
export function readRecord(record: Uint8Array): FlvTag | undefined {
  const file = new Uint8Array(FILE_HEADER.length + record.length);
  file.set(FILE_HEADER);
  file.set(record, FILE_HEADER.length);
  return parseFlvFile(file)[0];
}
