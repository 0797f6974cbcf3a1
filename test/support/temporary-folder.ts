/** Creates folders that are deleted when the test file has ended. */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';

const folders: string[] = [];

export function removeFolders(): void {
  for (const folder of folders.splice(0)) rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}

export function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'vesk-test-'));
  folders.push(folder);
  return folder;
}

/** Also creates the folders in the path. */
export function lay(path: string, content = ''): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
}
