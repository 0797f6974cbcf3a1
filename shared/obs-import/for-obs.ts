/** OBS refuses a whole scene collection, and closes its websocket, over a single value that it can't read. */

/** The largest JavaScript number that fits into OBS's 64-bit whole numbers. */
const LARGEST = 2 ** 63 - 1024;
/** The most levels of nesting. OBS reads 2048, and its own settings have only a few. */
const DEEPEST = 100;

/** A copy without NUL, halves of emoji, numbers beyond 64 bits and endless nesting. All else stays as it is. */
export function forObs<Data>(data: Data): Data {
  return readable(data, 0) as Data; // The copy has the same types.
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
