/** Finds the files that ship beside the app's code, in a packed app as well as in a development tree. */
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** Other programs can read the file at this path, too. `path` is relative to the app's folder. */
export function shippedFile(path: string, codeFolder?: string): string | undefined {
  return appFolders(codeFolder)
    .map((folder) => join(unpacked(folder), path))
    .find(existsSync);
}

export function sharedFile(...path: string[]): string {
  const found = shippedFile(join('shared', ...path));
  if (!found) throw new Error(`shared file ${path.join('/')} is missing`);
  return found;
}

/** The folder of the running code and all its parents, up to the app's own folder. */
function appFolders(codeFolder: string = import.meta.dirname): string[] {
  const isTop = existsSync(join(codeFolder, 'package.json')) || codeFolder === dirname(codeFolder);
  return isTop ? [codeFolder] : [codeFolder, ...appFolders(dirname(codeFolder))];
}

/**
 * Other programs can't read the app's packed archive. The build copies what `electron-builder.json` lists under
 * `asarUnpack` to this folder beside it.
 */
function unpacked(folder: string): string {
  return folder.replace(/\.asar(?=[\\/]|$)/, '.asar.unpacked');
}
