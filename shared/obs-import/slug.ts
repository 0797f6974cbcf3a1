/** The last number behind each name, by the set of used ids. A hostile collection holds one source thousands of times. */
const lastNumbers = new WeakMap<Set<string>, Map<string, number>>();

/** A source id made from `name` that `used` doesn't hold yet; it is added there. */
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
