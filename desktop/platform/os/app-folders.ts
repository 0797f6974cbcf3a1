/** Finds the files that the app ships beside its code, in a packed app as well as in a development tree. */
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';

/**
 * Returns the full path of a file that ships with the app. Other programs can also read the file at this path. `path`
 * is relative to the app's folder.
 */
export function shippedFile(path: string, codeFolder?: string): string | undefined {
  return appFolders(codeFolder)
    .map((folder) => join(unpacked(folder), path))
    .find(existsSync);
}

/** Returns the full path of a data file in the folder `shared/`. `path` is relative to that folder. */
export function sharedFile(...path: string[]): string {
  const found = shippedFile(join('shared', ...path));
  if (!found) throw new Error(`shared file ${path.join('/')} is missing`);
  return found;
}

/** Returns the folder of the running code and all its parent folders, up to the app's own folder. */
function appFolders(codeFolder: string = import.meta.dirname): string[] {
  const isTop = existsSync(join(codeFolder, 'package.json')) || codeFolder === dirname(codeFolder);
  return isTop ? [codeFolder] : [codeFolder, ...appFolders(dirname(codeFolder))];
}

/**
 * Returns the folder that other programs can read in place of the app's packed archive. The build puts copies of the
 * files named under `asarUnpack` in `electron-builder.json` into this folder.
 */
function unpacked(folder: string): string {
  return folder.replace(/\.asar(?=[\\/]|$)/, '.asar.unpacked');
}
