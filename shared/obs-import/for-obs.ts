/**
 * Removes values that OBS can't read. A single wrong value makes OBS ignore a whole file with scenes, or close the
 * connection over which the app controls it.
 */

/** The largest number that both JavaScript and OBS can store. OBS uses 64 bits for whole numbers. */
const LARGEST = 2 ** 63 - 1024;
/** How deeply data may be nested. OBS can read 2048 levels, but its own settings only have a few. */
const DEEPEST = 100;

/**
 * Returns a copy of the data in a form that OBS can read. Replaces NUL characters and halves of emoji, and limits huge
 * numbers and very deep nesting.
 */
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
  return text.replace(/[\0\p{Surrogate}]/gu, '\ufffd');
}
