/** Reads folders, texts and JSON files of other programs, which may be missing or damaged. */
import { readFileSync, statSync } from 'node:fs';

export function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false; // The path is missing, or a link that leads nowhere.
  }
}

/** Empty when there is no such file, or it can't be read. */
export function readText(path: string, encoding: 'utf8' | 'latin1' = 'utf8'): string {
  try {
    return readFileSync(path, encoding);
  } catch {
    return '';
  }
}

/** Undefined when there is no such file, or it holds no JSON. */
export function readJson(path: string): unknown {
  try {
    return parseObsJson(readFileSync(path, 'utf8'));
  } catch {
    return undefined;
  }
}

/** Reads past a byte-order mark, as OBS does. Fails when the text isn't JSON. */
export function parseObsJson(text: string): unknown {
  return JSON.parse(text.replace(/^\uFEFF/, ''));
}

/** The new text for the JSON file at `path`, with the byte-order mark and line ends of the old text. */
export function jsonInPlaceOf(path: string, value: unknown): string {
  const old = readText(path);
  const text = JSON.stringify(value, null, 2);
  return (old.startsWith('\uFEFF') ? '\uFEFF' : '') + (old.includes('\r\n') ? text.replaceAll('\n', '\r\n') : text);
}
