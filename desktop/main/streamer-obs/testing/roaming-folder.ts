/** Creates the folder in which OBS and Streamlabs keep their settings, for one test. */
import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { temporaryFolder } from '../../../../test/support/temporary-folder.ts';

/** Lays files in a folder that stands for `%APPDATA%`. `files` leads from each path to its text. */
export function layRoamingFolder(files: Readonly<Record<string, string>>, folder = temporaryFolder()): string {
  vi.stubEnv('APPDATA', folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  }
  return folder;
}

/** From the path of each file to its content, with one character for each byte. */
export function filesIn(folder: string): Record<string, string> {
  const paths = readdirSync(folder, { recursive: true, encoding: 'utf8' }).toSorted();
  const files = paths.filter((path) => statSync(join(folder, path)).isFile());
  return Object.fromEntries(
    files.map((path) => [path.replaceAll('\\', '/'), readFileSync(join(folder, path), 'latin1')]),
  );
}
