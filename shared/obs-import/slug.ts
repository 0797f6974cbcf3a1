/**
 * The last number that each name got, for each set of used ids. It saves a search from the start: a hostile collection
 * holds one source thousands of times.
 */
const lastNumbers = new WeakMap<Set<string>, Map<string, number>>();

/** Makes a source id from `name` that `used` doesn't hold yet, and adds it to `used`. */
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
