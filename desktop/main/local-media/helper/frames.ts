/** Cuts the helper's output into its frames: one JSON object a line, and a cover makes a line of over 100 KB. */
import { parseJson, recordOf } from '#shared/outside-data.ts';

export interface Frames {
  readonly frames: readonly Readonly<Record<string, unknown>>[];
  /** The beginning of a line whose rest is still to come; it goes before the next chunk. */
  readonly carry: string;
  /** Lines that hold no JSON object. */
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
