/**
 * Splits the output of the helper program into messages. Each line is one JSON object. A line with a song's cover is so
 * long that it may arrive in several pieces.
 */
import { parseJson, recordOf } from '#shared/outside-data.ts';

export interface Frames {
  readonly frames: readonly Readonly<Record<string, unknown>>[];
  /** The unfinished last line, which must be put before the next piece of output. */
  readonly carry: string;
  /** How many lines contain no JSON object. */
  readonly bad: number;
}

export function parseFrames(chunk: string, carry: string): Frames {
  const lines = (carry + chunk).split('\n');
  const rest = lines.pop() ?? '';
  const parsed = lines.flatMap((line) => (line.trim() ? [parseLine(line.trim())] : []));
  const frames = parsed.filter((frame) => frame !== undefined);
  return { frames, carry: rest, bad: parsed.length - frames.length };
}

function parseLine(line: string): Readonly<Record<string, unknown>> | undefined {
  const value = parseJson(line);
  return typeof value === 'object' && value !== null ? recordOf(value) : undefined;
}
