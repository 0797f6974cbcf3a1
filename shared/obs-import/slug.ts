/**
 * The last number that was added to each name. Without it, a file that contains the same source thousands of times
 * would take very long to import.
 */
const lastNumbers = new WeakMap<Set<string>, Map<string, number>>();

/** Adds the new id to `used`. */
export function slug(name: string, used: Set<string>): string {
  const base =
    name
      .toLowerCase()
      .replace(/[^a-z0-9]+/g, '-')
      .replace(/^-|-$/g, '') || 'src';
  const numbers = lastNumbers.get(used) ?? new Map<string, number>();
  let number = numbers.get(base) ?? 1;
  let id = number === 1 ? base : `${base}-${number}`;
  while (used.has(id)) id = `${base}-${++number}`;
  lastNumbers.set(used, numbers.set(base, number));
  used.add(id);
  return id;
}
