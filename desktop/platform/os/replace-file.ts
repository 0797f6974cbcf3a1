/** Writes files so that whatever breaks on the way, each still holds its old content or has the new one, never a part. */
import { renameSync, rmSync, writeFileSync } from 'node:fs';

export interface NewContent {
  readonly path: string;
  readonly content: string | Uint8Array;
}

export function replaceFile(path: string, content: NewContent['content']): void {
  replaceFiles([{ path, content }]);
}

/** None is replaced before there was room for all of them. */
export function replaceFiles(files: readonly NewContent[]): void {
  const unfinished = files.map(({ path }) => `${path}.new`);
  try {
    for (const { path, content } of files) writeFileSync(`${path}.new`, content, { flush: true });
    for (const { path } of files) renameSync(`${path}.new`, path);
  } catch (error) {
    for (const path of unfinished) rmSync(path, { force: true });
    throw error;
  }
}
