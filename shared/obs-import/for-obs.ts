/** One value that OBS can't read makes it ignore a whole file with scenes, or close its connection to the app. */
import { wellFormed } from '../outside-data.ts';

/** The largest number that JavaScript can store and that fits into the 64 bits of OBS's whole numbers. */
const LARGEST = 2 ** 63 - 1024;
/** OBS can read 2048 levels, but its own settings only have a few. */
const DEEPEST = 100;

/** Returns a copy without NUL characters, halves of emoji, huge numbers and very deep nesting. */
export function forObs<Data>(data: Data): Data {
  return readable(data, 0) as Data; // TypeScript can't see that the copy has the same type as the original.
}

function readable(value: unknown, depth: number): unknown {
  if (typeof value === 'string') return readableText(value);
  if (typeof value === 'number') return Math.min(Math.max(value, -LARGEST), LARGEST);
  if (typeof value !== 'object' || value === null) return value;
  if (depth > DEEPEST) return null;
  if (Array.isArray(value)) return value.map((member) => readable(member, depth + 1));
  const members = Object.entries(value);
  return Object.fromEntries(members.map(([key, member]) => [readableText(key), readable(member, depth + 1)]));
}

function readableText(text: string): string {
  return wellFormed(text).replaceAll('\0', '\ufffd');
}
