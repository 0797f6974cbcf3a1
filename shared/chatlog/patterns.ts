/**
 * Byte patterns that pick the lines of an archive in which a text may stand, whatever its letter case and however the
 * line was written. They never miss one; a few lines are picked in vain.
 */
import { PATTERN_BYTES } from './scanner.ts';

const LENGTH = PATTERN_BYTES / 2;

/** Each line with the text holds one of these, or an escape. None: the text says nothing about the bytes. */
export function patternsOf(text: string): Uint8Array[] {
  const whole = wellFormedPart(text.toLowerCase());
  if (!whole) return [];
  // One capital becomes two letters, an i and a dot. A text may end between them, so its last i says nothing.
  const lower = whole.replace(/(?<=.)i$/s, '');
  const bytes: number[] = [];
  const masks: number[] = [];
  const strays = new Set<string>();
  for (const letter of Array.from(lower).slice(0, LENGTH)) {
    const own = written(letter);
    const capitals = (capitalsOf().get(letter) ?? []).map((capital) => ({ capital, form: written(capital) }));
    const alike = capitals.filter(({ form }) => form.length === own.length);
    for (const [index, byte] of own.entries()) {
      const mask = alike.reduce((left, { form }) => left & ~(form[index]! ^ byte), 0xff);
      bytes.push(byte & mask);
      masks.push(mask);
    }
    for (const { capital, form } of capitals) if (form.length !== own.length) strays.add(capital);
    if (letter === '/') strays.add('\\/');
  }
  if (lower === 'i' || lower.includes('\u0307')) strays.add('\u0130');
  return [patternOf(bytes, masks), ...[...strays].map((stray) => patternOf([...encoder.encode(stray)]))];
}

const encoder = new TextEncoder();

const written = (letter: string) => encoder.encode(JSON.stringify(letter).slice(1, -1));

function patternOf(bytes: readonly number[], masks: readonly number[] = bytes.map(() => 0xff)): Uint8Array {
  const pattern = new Uint8Array(PATTERN_BYTES);
  pattern.set(bytes.slice(0, LENGTH));
  pattern.set(masks.slice(0, LENGTH), LENGTH);
  return pattern;
}

/** Half a letter, as a page can cut it from an emoji, has no bytes of its own. */
function wellFormedPart(text: string): string {
  return text.split(/\p{Surrogate}/u).reduce((longest, part) => (part.length > longest.length ? part : longest));
}

let capitals: ReadonlyMap<string, readonly string[]> | undefined;

/** For each letter those that become it in lower case; the Kelvin sign, for one, becomes a k. */
function capitalsOf(): ReadonlyMap<string, readonly string[]> {
  if (capitals) return capitals;
  const found = new Map<string, string[]>([['ς', ['Σ']]]); // Σ becomes this one only at the end of a word.
  for (let code = 0; code < 0x20000; code++) {
    const letter = String.fromCodePoint(code);
    const lower = letter.toLowerCase();
    if (lower !== letter) found.set(lower, [...(found.get(lower) ?? []), letter]);
  }
  return (capitals = found);
}
