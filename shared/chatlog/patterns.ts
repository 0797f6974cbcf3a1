/**
 * Byte patterns that find each line of an archive which may contain a text, in any letter case and however the line was
 * written. Some of the lines found don't contain the text.
 */
import { PATTERN_BYTES } from './scanner.ts';

const LENGTH = PATTERN_BYTES / 2;
/** A pattern of this many letters already matches few lines. */
const ENOUGH = 4;
/** The only capital letter that becomes two letters in lower case: an i and a dot. */
const DOTTED_I = '\u0130';
const DOT = '\u0307';

interface Letter {
  readonly bytes: readonly number[];
  /** Masks that hide the bits in which the letter's capital differs. */
  readonly masks: readonly number[];
  /** Other ways to write the letter, which take more or fewer bytes. */
  readonly strays: readonly string[];
}

/**
 * Each line with the text matches one of these patterns or has an escape such as \u00e9, which the scanner finds too.
 * An empty list means that every line may contain the text.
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
  // The searched text may also end between the i and its dot.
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

/** The longest run of letters without `strays`: a single pattern is enough to find it. */
function longestPlainPart(letters: readonly Letter[]): readonly Letter[] {
  let longest: readonly Letter[] = [];
  for (let from = 0, at = 0; at <= letters.length; at++) {
    if (letters[at]?.strays.length === 0) continue;
    if (at - from > longest.length) longest = letters.slice(from, at);
    from = at + 1;
  }
  return longest;
}

/**
 * The searched text may hold half an emoji, which can't be written as bytes. The patterns are made from the longest
 * part without such halves.
 */
function wellFormedPart(text: string): string {
  return text.split(/\p{Surrogate}/u).reduce((longest, part) => (part.length > longest.length ? part : longest));
}

const encoder = new TextEncoder();

const encoded = (text: string) => Array.from(encoder.encode(text));

let capitals: ReadonlyMap<string, readonly string[]> | undefined;

/** For each lower-case letter its capitals. Some have several: the Kelvin sign also becomes a k. */
function capitalsOf(): ReadonlyMap<string, readonly string[]> {
  if (capitals) return capitals;
  const found = new Map<string, string[]>([['ς', ['Σ']]]); // Σ becomes ς only at the end of a word.
  for (let code = 0; code < 0x20000; code++) {
    const letter = String.fromCodePoint(code);
    const lower = letter.toLowerCase();
    if (lower !== letter) found.set(lower, [...(found.get(lower) ?? []), letter]);
  }
  return (capitals = found);
}
