/**
 * Copies the folder of the studio's OBS, including the settings. The app runs the copy as a second hidden OBS, which
 * composes a picture in portrait format.
 */
import { cpSync, existsSync, mkdirSync, readdirSync, renameSync } from 'node:fs';
import { cp } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { discard, whenFree } from '#platform/os/busy-files.ts';
import { errorText } from '#shared/error-text.ts';
import { obsExePath } from './install.ts';

/**
 * The files of an OBS profile that can be copied while OBS runs. OBS locks the cache of its built-in browser, so the
 * cache can't be copied.
 */
const SKELETON = ['global.ini', 'user.ini', 'basic'];

/**
 * Copies the OBS in `baseDir` to `targetDir`, unless a complete copy is there already. Returns `targetDir`, and fails
 * when the copy fails. The app goes on working while some hundred megabytes are copied.
 */
export async function ensureInstanceMirror(baseDir: string, targetDir: string): Promise<string> {
  if (isMirrorComplete(targetDir)) return targetDir;
  const parent = dirname(targetDir);
  const leftovers = `${basename(targetDir)}.tmp-`;
  const unfinished = join(parent, leftovers + process.pid);
  discard(targetDir);
  mkdirSync(parent, { recursive: true });
  for (const name of readdirSync(parent)) if (name.startsWith(leftovers)) discard(join(parent, name));
  mkdirSync(unfinished);
  console.log(
    `[studio:portrait] mirroring bundled OBS to portrait instance dir (first run, large copy; per-entry, skipping config/)… ${targetDir}`,
  );
  const copied = readdirSync(baseDir).filter((name) => name.toLowerCase() !== 'config');
  for (const name of copied) {
    await cp(join(baseDir, name), join(unfinished, name), { recursive: true, dereference: true });
  }
  copyConfigSkeleton(baseDir, unfinished);
  try {
    whenFree(() => renameSync(unfinished, targetDir));
  } catch (error) {
    console.warn(`[studio:portrait] mirror rename failed, copying in place: ${errorText(error)}`);
    cpSync(unfinished, targetDir, { recursive: true });
    discard(unfinished);
  }
  console.log(`[studio:portrait] portrait OBS instance mirror complete: ${targetDir}`);
  return targetDir;
}

/**
 * Returns whether the folder holds both the program and the data of OBS. An interrupted copy may hold only the program.
 */
function isMirrorComplete(targetDir: string): boolean {
  return existsSync(obsExePath(targetDir)) && existsSync(join(targetDir, 'data'));
}

/**
 * Copies the settings files of OBS. A file that can't be copied is skipped, and OBS uses its default settings in place
 * of that file.
 */
function copyConfigSkeleton(baseDir: string, targetDir: string): void {
  for (const name of SKELETON) {
    const [from, to] = [baseDir, targetDir].map((dir) => join(dir, 'config/obs-studio', name)) as [string, string];
    if (!existsSync(from)) continue;
    try {
      cpSync(from, to, { recursive: true });
    } catch (error) {
      console.warn(`[studio:portrait] config-skeleton copy skipped for ${name} ${errorText(error)}`);
    }
  }
}
