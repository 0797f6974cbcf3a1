/** Damages data at random places, to test that the app can cope with damaged files and wrong answers. */
import type { Random } from './random.ts';

const WRONG_VALUES = [
  null,
  '',
  'text',
  0,
  -1.5,
  1e300,
  true,
  false,
  [],
  {},
  [null],
  { toString: 1, valueOf: 1 },
] as const;

export function spoilJson(document: unknown, random: Random): unknown {
  const holder: { document?: unknown } = { document: structuredClone(document) };
  for (let changes = random.int(1, 3); changes > 0; changes--) spoilOnePlace(holder, random);
  return holder.document;
}

function spoilOnePlace(value: object, random: Random): void {
  const keys = Object.keys(value);
  const key = keys[random.int(0, keys.length - 1)];
  if (key === undefined) return;
  const child: unknown = Reflect.get(value, key);
  if (typeof child === 'object' && child !== null && random.chance(0.8)) spoilOnePlace(child, random);
  else if (Array.isArray(value) && random.chance(0.3)) value.splice(Number(key), 1);
  else if (random.chance(0.3)) Reflect.deleteProperty(value, key);
  else Reflect.defineProperty(value, key, { value: structuredClone(random.pick(WRONG_VALUES)) });
}
