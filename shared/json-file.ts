/** Reads files that contain a JSON object. */
import { isRecord, parseJson } from './outside-data.ts';

interface Files {
  readonly readFileSync: (path: string, encoding: 'utf8') => string;
  readonly renameSync: (from: string, to: string) => void;
}

/** With any other error, the file may still have content that must not be overwritten. */
export function isMissing(error: unknown): boolean {
  return isRecord(error) && error.code === 'ENOENT';
}

/** Empty if the file doesn't exist, and undefined if it is damaged. Throws if it can't be read now. */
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

/** Renames a damaged file, so that its content isn't lost. Returns the new path. */
export function keepAside(fs: Files, path: string): string {
  const kept = `${path}.damaged-${Date.now()}`;
  fs.renameSync(path, kept);
  return kept;
}
