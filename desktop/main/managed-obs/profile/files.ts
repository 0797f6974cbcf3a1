/** The files of a managed OBS's profile. They are written only while that OBS doesn't run: it saves them when it ends. */
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { replaceFile } from '#platform/os/replace-file.ts';
import { setManagedIniKey } from '#shared/obs-ini.ts';

export type IniKey = readonly [section: string, key: string, value: string | number | boolean];

export const profileRoot = (baseDir: string): string => join(baseDir, 'config/obs-studio');
export const scenesDir = (baseDir: string): string => join(profileRoot(baseDir), 'basic/scenes');
export const profilesDir = (baseDir: string): string => join(profileRoot(baseDir), 'basic/profiles');

/** Versions of OBS differ in which of the two they read. */
export const settingsFiles = (baseDir: string): string[] =>
  ['global.ini', 'user.ini'].map((name) => join(profileRoot(baseDir), name));

/** A file that isn't there begins as `initial`. */
export function setIniKeys(path: string, keys: readonly IniKey[], initial = ''): void {
  const text = readText(path) ?? initial;
  writeFile(
    path,
    keys.reduce((patched, [section, key, value]) => setManagedIniKey(patched, section, key, value), text),
  );
}

/** Points OBS at the collection that it opens next. */
export function setActiveCollection(baseDir: string, name: string, fileStem: string): void {
  const keys: IniKey[] = [
    ['Basic', 'SceneCollection', name],
    ['Basic', 'SceneCollectionFile', fileStem],
  ];
  for (const path of settingsFiles(baseDir)) setIniKeys(path, keys);
}

/** The folders of all profiles. Fails when there are none at all. */
export function listProfiles(baseDir: string): string[] {
  const entries = readdirSync(profilesDir(baseDir), { withFileTypes: true });
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(profilesDir(baseDir), name));
}

export function readText(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return undefined;
  }
}

export function writeFile(path: string, content: string): void {
  mkdirSync(dirname(path), { recursive: true });
  replaceFile(path, content);
}

export const isCollection = (name: string): boolean => /\.json$/i.test(name);
