/** Files that hold one JSON object and must outlive whatever happened to them. */
import { isRecord, parseJson } from './outside-data.ts';

/** What is used of Node's `fs`. */
interface Files {
  readonly readFileSync: (path: string, encoding: 'utf8') => string;
  readonly renameSync: (from: string, to: string) => void;
}

/** Only a missing file is an empty one: what is locked for a moment must not pass for it. */
export function isMissing(error: unknown): boolean {
  return isRecord(error) && error.code === 'ENOENT';
}

/** Nothing when the file is damaged. Fails while it can't be read. */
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

/** A damaged file may still tell somebody what it held. Answers with its new name. */
export function keepAside(fs: Files, path: string): string {
  const kept = `${path}.damaged-${Date.now()}`;
  fs.renameSync(path, kept);
  return kept;
}
