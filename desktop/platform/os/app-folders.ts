/** Finds what the app ships beside its code, in a packed app as well as in a development tree. */
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** Takes the path below the app's folder, and answers one that other programs can read or run too. */
export function shippedFile(path: string, codeFolder?: string): string | undefined {
  return appFolders(codeFolder)
    .map((folder) => join(unpacked(folder), path))
    .find(existsSync);
}

/** A data file of the shared tree, by its path below that tree's root. */
export function sharedFile(...path: string[]): string {
  const found = shippedFile(join('shared', ...path));
  if (!found) throw new Error(`shared file ${path.join('/')} is missing`);
  return found;
}

/** The folder of the running code and those above it, up to the app's own. */
function appFolders(codeFolder: string = import.meta.dirname): string[] {
  const isTop = existsSync(join(codeFolder, 'package.json')) || codeFolder === dirname(codeFolder);
  return isTop ? [codeFolder] : [codeFolder, ...appFolders(dirname(codeFolder))];
}

/**
 * No other program can look into the app's packed archive. What `asarUnpack` in `electron-builder.json` names lies in a
 * twin folder beside it.
 */
function unpacked(folder: string): string {
  return folder.replace(/\.asar(?=[\\/]|$)/, '.asar.unpacked');
}
