/** Reads folders, texts and JSON files of other programs, which may be missing or damaged. */
import { readFileSync, statSync } from 'node:fs';

export function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false; // The path doesn't exist, or it is a link that leads nowhere.
  }
}

/** Reads a text file. Returns an empty text if the file is missing or can't be read. */
export function readText(path: string, encoding: 'utf8' | 'latin1' = 'utf8'): string {
  try {
    return readFileSync(path, encoding);
  } catch {
    return '';
  }
}

/** Reads a JSON file. Returns undefined if the file is missing or holds no JSON. */
export function readJson(path: string): unknown {
  try {
    return parseObsJson(readFileSync(path, 'utf8'));
  } catch {
    return undefined;
  }
}

/**
 * Parses JSON text that may begin with a byte-order mark, because OBS accepts such files too. Throws if the text isn't
 * JSON.
 */
export function parseObsJson(text: string): unknown {
  return JSON.parse(text.replace(/^\uFEFF/, ''));
}

/**
 * Returns `value` as JSON text that can replace the file at `path`. The byte-order mark and the kind of line ends stay
 * as in the old file.
 */
export function jsonInPlaceOf(path: string, value: unknown): string {
  const old = readText(path);
  const text = JSON.stringify(value, null, 2);
  return (old.startsWith('\uFEFF') ? '\uFEFF' : '') + (old.includes('\r\n') ? text.replaceAll('\n', '\r\n') : text);
}
