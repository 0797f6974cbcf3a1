/**
 * Decides which files the app reads for a page: scene collections right inside the streamer's OBS folder or a folder
 * they picked, and files they picked. The app reads the path answered here, never the path that the page sent.
 */
import { realpathSync } from 'node:fs';
import { isAbsolute, relative, resolve, sep } from 'node:path';
import { obsScenesDir } from './folders.ts';

/** The folders and files that the streamer has picked in dialogs since the start of the app. */
export interface PickedPaths {
  readonly folders: ReadonlySet<string>;
  readonly files: ReadonlySet<string>;
}

/** Without `dir`, the page means OBS's default folder, which is allowed. */
export function isAllowedDir(dir: string | undefined, { folders }: PickedPaths): boolean {
  return !dir || [obsScenesDir(), ...folders].some((allowed) => isSamePath(allowed, dir));
}

export function allowedFileRealpath(path: string, { folders, files }: PickedPaths): string | undefined {
  if ([...files].some((picked) => isSamePath(picked, path))) return resolve(path);
  if (!isCollectionName(path)) return undefined;
  for (const folder of [obsScenesDir(), ...folders]) {
    const real = realFileIn(folder, path);
    if (real) return real;
  }
  return undefined;
}

/** The real path of a file right inside the folder. Undefined for other paths and for links that lead elsewhere. */
export function realFileIn(folder: string, path: string): string | undefined {
  if (!liesIn(resolve(folder), resolve(path))) return undefined;
  try {
    const real = realpathSync(path);
    return liesIn(realpathSync(folder), real) ? real : undefined;
  } catch {
    return undefined; // There is no such file.
  }
}

export function isCollectionName(name: string): boolean {
  return /\.json$/i.test(name);
}

/** True for a path right inside the folder, not deeper. Only names are compared; links aren't followed. */
export function liesIn(folder: string, path: string): boolean {
  const name = relative(folder, path);
  return name !== '' && !name.startsWith('..') && !isAbsolute(name) && !name.includes(sep);
}

function isSamePath(one: string, other: string): boolean {
  return normalForm(one) === normalForm(other);
}

function normalForm(path: string): string {
  return process.platform === 'win32' ? resolve(path).toLowerCase() : resolve(path);
}
