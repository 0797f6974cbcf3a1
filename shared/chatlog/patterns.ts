/** Byte patterns that find a text in a file's lines, in upper or lower case. They may also find other lines. */
import { PATTERN_BYTES } from './scanner.ts';

const LENGTH = PATTERN_BYTES / 2;
/** A pattern with fewer letters matches too many lines. */
const ENOUGH = 4;
/** The letter İ, the only capital letter that becomes two characters in lower case: an i and a dot. */
const DOTTED_I = '\u0130';
const DOT = '\u0307';

interface Letter {
  readonly bytes: readonly number[];
  /** They hide the bits that differ between the letter and its capital. */
  readonly masks: readonly number[];
  /** Forms of the letter with more or fewer bytes, such as some capitals. The letter's pattern can't find them. */
  readonly strays: readonly string[];
}

/**
 * If the list is empty, every line must be read. The patterns also find each line with an escape such as \u00e9,
 * because an escape can stand for any letter.
 */
export function patternsOf(text: string): Uint8Array[] {
  const wanted = Array.from(wellFormedPart(text.toLowerCase()));
  const letters = wanted.map((letter, at) => letterOf(letter, wanted[at + 1]));
  if (letters.length === 0) return [];
  const plain = longestPlainPart(letters);
  const part = plain.length >= ENOUGH ? plain : letters.slice(0, LENGTH);
  const strays = new Set(part.flatMap((letter) => letter.strays));
  return [patternOf(part), ...Array.from(strays, (stray) => patternOf([exactly(stray)]))];
}

function letterOf(letter: string, next: string | undefined): Letter {
  const bytes = encoded(JSON.stringify(letter).slice(1, -1));
  const capitals = capitalsOf().get(letter) ?? [];
  const alike = capitals.map(encoded).filter((capital) => capital.length === bytes.length);
  const strays = capitals.filter((capital) => encoded(capital).length !== bytes.length);
  if (letter === '/') strays.push('\\/');
  // A search for "i" or for the dot must also find the letter İ.
  if (letter === DOT || (letter === 'i' && (next === undefined || next === DOT))) strays.push(DOTTED_I);
  const masks = bytes.map((byte, at) => alike.reduce((mask, capital) => mask & ~(capital[at]! ^ byte), 0xff));
  return { bytes: bytes.map((byte, at) => byte & masks[at]!), masks, strays };
}

function exactly(text: string): Letter {
  const bytes = encoded(text);
  return { bytes, masks: bytes.map(() => 0xff), strays: [] };
}

function patternOf(letters: readonly Letter[]): Uint8Array {
  const pattern = new Uint8Array(PATTERN_BYTES);
  pattern.set(letters.flatMap(({ bytes }) => bytes).slice(0, LENGTH));
  pattern.set(letters.flatMap(({ masks }) => masks).slice(0, LENGTH), LENGTH);
  return pattern;
}

/** The longest part that a single pattern can find in every spelling. A letter with strays needs further patterns. */
function longestPlainPart(letters: readonly Letter[]): readonly Letter[] {
  let longest: readonly Letter[] = [];
  for (let from = 0, at = 0; at <= letters.length; at++) {
    if (letters[at]?.strays.length === 0) continue;
    if (at - from > longest.length) longest = letters.slice(from, at);
    from = at + 1;
  }
  return longest;
}

/** Leaves out half an emoji, which can't be written as bytes. A text that was cut off may end with it. */
function wellFormedPart(text: string): string {
  return text.split(/\p{Surrogate}/u).reduce((longest, part) => (part.length > longest.length ? part : longest));
}

const encoder = new TextEncoder();

const encoded = (text: string) => Array.from(encoder.encode(text));

let capitals: ReadonlyMap<string, readonly string[]> | undefined;

/** Some letters have several capitals: the sign for the unit kelvin also becomes a k. */
function capitalsOf(): ReadonlyMap<string, readonly string[]> {
  if (capitals) return capitals;
  // The Greek capital Σ has two lower-case forms: ς at the end of a word, and σ elsewhere. The loop finds only σ.
  const found = new Map<string, string[]>([['ς', ['Σ']]]);
  for (let code = 0; code < 0x20000; code++) {
    const letter = String.fromCodePoint(code);
    const lower = letter.toLowerCase();
    if (lower !== letter) found.set(lower, [...(found.get(lower) ?? []), letter]);
  }
  return (capitals = found);
}
