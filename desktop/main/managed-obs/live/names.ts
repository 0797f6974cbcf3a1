/** Checks the names and indexes that a page has sent, before OBS gets them. */

/** Throws "bad_args" if a name is missing, and another error if a name is no text. */
export function requireNames<Field extends string>(
  builder: string,
  names: Readonly<Record<Field, unknown>>,
): Record<Field, string> {
  if (!Object.values(names).every(Boolean)) throw new Error('bad_args');
  return requireTexts(builder, names);
}

export function requireTexts<Field extends string>(
  builder: string,
  names: Readonly<Record<Field, unknown>>,
): Record<Field, string> {
  const [wrong] = Object.entries(names).find(([, name]) => typeof name !== 'string' || name === '') ?? [];
  if (wrong !== undefined) throw new Error(`${builder}: ${wrong} required`);
  return names as Record<Field, string>;
}

export function requireIndex(builder: string, value: unknown): number {
  const index = value === null || value === '' ? 0 : Number(typeof value === 'object' ? Number.NaN : value);
  if (!Number.isInteger(index) || index < 0) throw new Error(`${builder}: index must be a non-negative integer`);
  return index;
}

/** "browser_source" becomes "Browser source". */
export function kindLabel(kind: string): string {
  const words = kind.replaceAll('_', ' ').trim();
  return words.charAt(0).toUpperCase() + words.slice(1);
}
