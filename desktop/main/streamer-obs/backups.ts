/**
 * Backups of the streamer's own OBS settings: whole profiles, each in a folder beside the original, and the service
 * that a profile published to. A pointer file names the profile backup that a rollback restores.
 */
import { cpSync, existsSync, readdirSync, readFileSync, renameSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { discard, whenFree } from '#platform/os/busy-files.ts';
import { replaceFile, replaceFiles } from '#platform/os/replace-file.ts';
import type { Result } from '#protocol/result.ts';
import { errorText } from '#shared/error-text.ts';
import { readIni } from '#shared/obs-ini.ts';
import { filledText, recordOf } from '#shared/outside-data.ts';
import { refusal } from '../bridge/answers.ts';
import { outputSettingsOf } from './broadcast-settings.ts';
import { readJson, readText } from './files.ts';
import { BACKUP_MARK, obsRoot } from './folders.ts';
import { hasBestOutput, modeOf, readObsOutput } from './output.ts';
import { changeIni, inSection, isOfPlatform, withRestOf, withSettings } from './profile-ini.ts';
import { recordingsSetSince } from './recordings.ts';

const pointerFile = () => join(obsRoot(), '.rerududi-backup.json');

/** Answers the backup's folder. The time, in milliseconds since the epoch, becomes part of its name. */
export function backupObsProfile(profileDir: string, ts: number): string {
  const backup = `${profileDir}${BACKUP_MARK}${ts}`;
  const unfinished = `${backup}.new`;
  try {
    cpSync(profileDir, unfinished, { recursive: true, dereference: true, preserveTimestamps: true });
    whenFree(() => renameSync(unfinished, backup));
  } catch (error) {
    discard(unfinished);
    throw error;
  }
  try {
    const own = latestOwnBackup(profileDir);
    replaceFile(pointerFile(), JSON.stringify({ profileDir, backup: `${profileDir}${BACKUP_MARK}${own}`, ts: own }));
  } catch (error) {
    console.warn(`[streamer-obs] the app can't restore the backup ${backup}: ${errorText(error)}`);
  }
  return backup;
}

/** The time of the last backup with the streamer's own settings. Newer backups may hold settings that the app applied. */
function latestOwnBackup(profileDir: string): number | undefined {
  const start = `${basename(profileDir)}${BACKUP_MARK}`;
  const times = readdirSync(dirname(profileDir))
    .filter((name) => name.startsWith(start))
    .map((name) => Number(name.slice(start.length)))
    .filter(Number.isInteger)
    .toSorted((a, b) => a - b);
  const isOwn = (ts: number) => !hasBestOutput(readObsOutput(`${profileDir}${BACKUP_MARK}${ts}`));
  return times.findLast(isOwn) ?? times[0];
}

export interface ProfileBackup {
  readonly profileDir: string;
  readonly backup: string;
}

export function lastObsBackup(): ProfileBackup | undefined {
  const pointer = recordOf(readJson(pointerFile()));
  const profileDir = filledText(pointer.profileDir);
  const backup = filledText(pointer.backup);
  return profileDir && backup && existsSync(backup) ? { profileDir, backup } : undefined;
}

/** Restores the streamer's own settings. The backup stays, so that this can be repeated. */
export function rollbackObs(ourKey: string): Result {
  const last = lastObsBackup();
  if (!last) return refusal('Nothing to roll back to.');
  const path = join(last.profileDir, 'service.json');
  keepOwnService(path, ourKey);
  rollbackObsProfile(last, { withService: publishesHere(path, ourKey) });
  return { ok: true };
}

/** Restores what an apply may have changed, and with `withService` also the service that the streamer had chosen. */
export function rollbackObsProfile({ profileDir, backup }: ProfileBackup, { withService = false } = {}): void {
  const isSimple = modeOf(readIni(readText(join(backup, 'basic.ini')))) !== 'Advanced';
  const encoders = ['streamEncoder.json', ...(isSimple ? ['recordEncoder.json'] : [])];
  const files = ['basic.ini', ...encoders, ...(withService ? ['service.json'] : [])]
    .filter((name) => statSync(join(backup, name), { throwIfNoEntry: false })?.isFile())
    .map((name) => {
      const [path, before] = [join(profileDir, name), readFileSync(join(backup, name))];
      return { path, content: name === 'basic.ini' ? withSettingsSince(path, before, withService) : before };
    });
  // Unchanged files are left out: a file that the streamer made read-only would stop the restore of the others.
  replaceFiles(files.filter(({ path, content }) => !existsSync(path) || !content.equals(readFileSync(path))));
  for (const name of encoders) if (!existsSync(join(backup, name))) discard(join(profileDir, name));
}

/** The backup's `basic.ini` with all other settings that were changed since, such as hotkeys or the recording folder. */
function withSettingsSince(iniFile: string, backup: Buffer, withService: boolean): Buffer {
  const before = readIni(backup.toString());
  const isOutput = outputSettingsOf(before);
  const isAsBefore = (section: string, key: string) =>
    isOutput(section, key) || (withService && isOfPlatform(section, key));
  return changeIni(withRestOf(iniFile, backup, isAsBefore), (text, encoding) => {
    const recordings = recordingsSetSince(before, readIni(readText(iniFile, encoding)));
    return withSettings(text, inSection('SimpleOutput', recordings));
  });
}

const publishesHere = (service: string, ourKey: string) =>
  recordOf(recordOf(readJson(service)).settings).key === ourKey;

/** To be called before `service.json` is replaced: its `.bak` keeps the service that the streamer last chose. */
export function keepOwnService(path: string, ourKey: string): void {
  const backup = `${path}.bak`;
  if (!existsSync(path) || publishesHere(path, ourKey)) return;
  if (existsSync(backup) && statSync(path).mtimeMs <= statSync(backup).mtimeMs) return;
  replaceFile(backup, readFileSync(path));
}
