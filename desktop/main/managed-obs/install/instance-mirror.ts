/** Copies the studio's OBS with its settings, for the second hidden OBS that composes the portrait picture. */
import { cpSync, existsSync, mkdirSync, readdirSync, renameSync } from 'node:fs';
import { cp } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { discard, whenFree } from '#platform/os/busy-files.ts';
import { errorText } from '#shared/error-text.ts';
import { obsExePath } from './install.ts';

/** The files that the copy gets of OBS's profile. A running OBS locks others, such as the cache of its browser. */
const SKELETON = ['global.ini', 'user.ini', 'basic'];

/** Returns `targetDir`, at once if it holds a complete copy. Otherwise some hundred megabytes are copied first. */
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

/** An interrupted copy may hold OBS's program, but not its data. */
function isMirrorComplete(targetDir: string): boolean {
  return existsSync(obsExePath(targetDir)) && existsSync(join(targetDir, 'data'));
}

/** Skips a file that can't be copied: OBS then uses its default settings. */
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
