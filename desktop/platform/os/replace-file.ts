/** Whatever fails, each file holds either its whole old content or its whole new content. */
import { renameSync, writeFileSync } from 'node:fs';
import { discard, whenFree } from './busy-files.ts';

export interface NewContent {
  readonly path: string;
  readonly content: string | Uint8Array;
}

export function replaceFile(path: string, content: NewContent['content']): void {
  replaceFiles([{ path, content }]);
}

/** Replaces the first file only once the new content of all files is on the disk. */
export function replaceFiles(files: readonly NewContent[]): void {
  const unfinished = files.map(({ path }) => `${path}.new`);
  try {
    for (const { path, content } of files) {
      // If an old file of this name were a link, the new content would overwrite another file.
      discard(`${path}.new`);
      writeFileSync(`${path}.new`, content, { flush: true, flag: 'wx' });
    }
    for (const { path } of files) whenFree(() => renameSync(`${path}.new`, path));
  } catch (error) {
    for (const path of unfinished) discard(path);
    throw error;
  }
}
