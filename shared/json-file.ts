/** Reads files that contain a JSON object. `keepAside` renames a damaged file, so that its content isn't lost. */
import { isRecord, parseJson } from './outside-data.ts';

/** The functions of Node's module `fs` that this file uses. */
interface Files {
  readonly readFileSync: (path: string, encoding: 'utf8') => string;
  readonly renameSync: (from: string, to: string) => void;
}

/**
 * Tells whether an error means that the file doesn't exist. With any other error, the file may still have content that
 * must not be overwritten.
 */
export function isMissing(error: unknown): boolean {
  return isRecord(error) && error.code === 'ENOENT';
}

/**
 * Reads a file with a JSON object. Returns an empty object if the file doesn't exist, and undefined if it is damaged.
 * Throws if the file can't be read now.
 */
export function readJsonObject(fs: Files, path: string): Readonly<Record<string, unknown>> | undefined {
  let text: string;
  try {
    text = fs.readFileSync(path, 'utf8');
  } catch (error) {
    if (isMissing(error)) return {};
    throw error;
  }
  const value = parseJson(text);
  return isRecord(value) ? value : undefined;
}

/** Renames a damaged file, so that people can still look at its content. Returns the new path. */
export function keepAside(fs: Files, path: string): string {
  const kept = `${path}.damaged-${Date.now()}`;
  fs.renameSync(path, kept);
  return kept;
}
