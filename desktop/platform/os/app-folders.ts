/** Finds what the app ships beside its code, in a packaged app as well as in a development tree. */
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** The folder of the running code and those above it, up to the app's own. */
export function appFolders(codeFolder: string = import.meta.dirname): string[] {
  const isTop = existsSync(join(codeFolder, 'package.json')) || codeFolder === dirname(codeFolder);
  return isTop ? [codeFolder] : [codeFolder, ...appFolders(dirname(codeFolder))];
}

/** A data file of the shared tree, by its path below that tree's root. */
export function sharedFile(...path: string[]): string {
  const candidates = appFolders().map((folder) => join(folder, 'shared', ...path));
  const found = candidates.find(existsSync);
  if (!found) throw new Error(`shared file ${path.join('/')} is missing`);
  return found;
}
