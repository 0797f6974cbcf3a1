/** Reads files that hold one JSON object, and keeps a damaged file aside instead of losing it. */
import { isRecord, parseJson } from './outside-data.ts';

/** The functions of Node's `fs` that are needed here. */
interface Files {
  readonly readFileSync: (path: string, encoding: 'utf8') => string;
  readonly renameSync: (from: string, to: string) => void;
}

/** Only a missing file counts as empty: a file that is locked for a moment still has its content. */
export function isMissing(error: unknown): boolean {
  return isRecord(error) && error.code === 'ENOENT';
}

/** An empty object if the file doesn't exist, undefined if it's damaged. Throws while the file can't be read. */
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

/** Renames a damaged file, so that its content can still be looked at. Returns the new path. */
export function keepAside(fs: Files, path: string): string {
  const kept = `${path}.damaged-${Date.now()}`;
  fs.renameSync(path, kept);
  return kept;
}
