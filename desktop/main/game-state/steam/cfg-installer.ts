/**
 * Writes the config file that makes CS2 and Dota 2 report to the app, into every copy of the games in one Steam. The
 * disks may be slow, so this runs in a process of its own.
 */
import { mkdirSync, readFileSync, statSync } from 'node:fs';
import { replaceFile } from '#platform/os/replace-file.ts';
import type { CfgInstallReason, CfgInstallResult, SteamTitle } from '#protocol/game-state.ts';
import { errorText } from '#shared/error-text.ts';
import { buildGsiCfg, CFG_FILENAME, type GsiCfg } from '#shared/game-state/cs2-cfg.ts';
import {
  cs2CfgTargets,
  DOTA2_CFG_TAIL,
  dota2CfgTargets,
  hasControlCharacter,
  joinPath,
  MAX_LIBRARY_PATHS,
  MAX_VDF_LEN,
  parseLibraryFolders,
} from '#shared/game-state/steam-library.ts';
import { isMissing } from '#shared/json-file.ts';

const CS2_RESTART_NOTICE = 'Restart CS2 once so it picks up the new config.';
const DOTA2_RESTART_NOTICE = 'Restart Dota 2 once so it picks up the new config.';

/** Steam keeps the list of the folders with its games in one of these two places. */
const LIBRARY_FOLDERS_VDF = [
  ['config', 'libraryfolders.vdf'],
  ['steamapps', 'libraryfolders.vdf'],
] as const;

export interface CfgInstallOptions extends Pick<GsiCfg, 'port' | 'token'> {
  readonly steamRoot: string;
  readonly log: (line: string) => void;
  readonly fsImpl?: InstallerFiles;
}

export interface InstallerFiles {
  readonly statSync: (path: string) => { readonly size: number; isFile(): boolean; isDirectory(): boolean };
  readonly readFileSync: (path: string) => Buffer;
  readonly mkdirSync: (path: string, options: { readonly recursive: true }) => unknown;
  readonly writeFileSync: (path: string, content: Buffer) => void;
}

/** An existing config file is replaced and not overwritten, since it may be a link to another file. */
export const realFiles: InstallerFiles = { statSync, readFileSync, mkdirSync, writeFileSync: replaceFile };

interface TitleSpec {
  readonly title: SteamTitle;
  readonly targetsOf: (libraryPaths: readonly string[]) => string[];
  /** A folder that may be created for the config file. A new copy of Dota 2 doesn't have it yet. */
  readonly createSegment?: string | undefined;
  readonly notice: string;
}

const CS2: TitleSpec = { title: 'cs2', targetsOf: cs2CfgTargets, notice: CS2_RESTART_NOTICE };
const DOTA2: TitleSpec = {
  title: 'dota2',
  targetsOf: dota2CfgTargets,
  createSegment: DOTA2_CFG_TAIL.at(-1),
  notice: DOTA2_RESTART_NOTICE,
};

export const writeCs2Cfg = (options: CfgInstallOptions): CfgInstallResult => install(CS2, options);
export const writeDota2Cfg = (options: CfgInstallOptions): CfgInstallResult => install(DOTA2, options);

function install(spec: TitleSpec, options: CfgInstallOptions): CfgInstallResult {
  const { steamRoot, port, token, log, fsImpl = realFiles } = options;
  const { title, notice } = spec;
  const nothing = { ...nothingInstalled(title), notice };
  let content: Buffer;
  try {
    content = Buffer.from(buildGsiCfg({ port, token }));
  } catch (error) {
    log(`[gsi-cfg] refusing to install ${title}: ${errorText(error)}`);
    return { ...nothing, reason: 'bad_cfg', message: errorText(error) };
  }
  const candidates = spec.targetsOf(librariesOf(steamRoot, log, fsImpl));
  if (candidates.length === 0) {
    log(`[gsi-cfg] ${title}: no Steam library could be named at all`);
    return nothing;
  }
  const written: string[] = [];
  const skipped: string[] = [];
  const failed: { target: string; reason: string }[] = [];
  for (const folder of candidates) {
    const target = joinPath(folder, [CFG_FILENAME]);
    try {
      if (!isInstalled(spec, folder, fsImpl)) continue;
      if (spec.createSegment) fsImpl.mkdirSync(folder, { recursive: true });
      const isThere = holdsExactly(target, content, fsImpl);
      if (!isThere) fsImpl.writeFileSync(target, content);
      (isThere ? skipped : written).push(target);
    } catch (error) {
      log(`[gsi-cfg] ${title}: ${target} failed: ${errorText(error)}`);
      failed.push({ target, reason: errorText(error) });
    }
  }
  const ok = written.length + skipped.length > 0;
  const reason = verdict(ok, failed.length > 0);
  return { ...nothing, ok, reason, written, skipped, failed, candidates, needsRestart: written.length > 0 };
}

function verdict(ok: boolean, hasFailed: boolean): CfgInstallReason {
  if (ok) return hasFailed ? 'partial' : null;
  return hasFailed ? 'all_failed' : 'no_install';
}

export function nothingInstalled(title: SteamTitle): CfgInstallResult {
  return {
    ok: false,
    reason: 'no_library',
    title,
    written: [],
    skipped: [],
    failed: [],
    candidates: [],
    needsRestart: false,
    notice: '',
    message: null,
  };
}

/** Throws any error but "not found", since the game may still be there. */
function isInstalled({ createSegment }: TitleSpec, folder: string, { statSync: stat }: InstallerFiles): boolean {
  const ownFolder = createSegment ? folder.slice(0, -1 - createSegment.length) : folder;
  try {
    return stat(ownFolder).isDirectory();
  } catch (error) {
    if (isMissing(error)) return false;
    throw error;
  }
}

function holdsExactly(path: string, content: Buffer, files: InstallerFiles): boolean {
  try {
    const found = files.statSync(path);
    return found.isFile() && found.size === content.length && files.readFileSync(path).equals(content);
  } catch {
    return false;
  }
}

/** Steam's own lists may leave out the Steam folder itself. */
export function librariesOf(steamRoot: string, log: CfgInstallOptions['log'], files = realFiles): string[] {
  const root = steamRoot.trim();
  const isPath = root !== '' && !hasControlCharacter(root);
  const base = root.replace(/[\\/]+$/, '') || root;
  const lists = isPath ? LIBRARY_FOLDERS_VDF.map((place) => joinPath(base, place)) : [];
  const listed = lists.flatMap((path) => readLibraryList(path, log, files));
  return [...new Set([steamRoot, ...listed])].filter(Boolean).slice(0, MAX_LIBRARY_PATHS);
}

function readLibraryList(path: string, log: CfgInstallOptions['log'], files: InstallerFiles): string[] {
  try {
    const found = files.statSync(path);
    if (!found.isFile()) return [];
    if (found.size <= MAX_VDF_LEN) return parseLibraryFolders(files.readFileSync(path).toString());
    log(`[gsi-cfg] ignoring an implausible ${found.size}-byte ${path}`);
  } catch {
    // Steam keeps its list in only one of the two files.
  }
  return [];
}

/** From the least to the most helpful for the streamer. */
const RANKS: readonly CfgInstallReason[] = ['no_library', 'no_install', 'all_failed', 'bad_cfg', 'error'];

/** Combines the results of all Steam folders on this PC. */
export function mergeInstalls(title: SteamTitle, results: readonly CfgInstallResult[]): CfgInstallResult {
  const ok = results.some((result) => result.ok);
  const failed = results.flatMap((result) => result.failed);
  const written = results.flatMap((result) => result.written);
  const hasError = results.some(({ reason }) => reason === 'error');
  const mostHelpful = Math.max(0, ...results.map(({ reason }) => RANKS.indexOf(reason)));
  return {
    ok,
    reason: ok ? (hasError ? 'error' : verdict(true, failed.length > 0)) : RANKS[mostHelpful]!,
    title,
    written,
    skipped: results.flatMap((result) => result.skipped),
    failed,
    candidates: results.flatMap((result) => result.candidates),
    needsRestart: written.length > 0,
    notice: results.findLast(({ notice }) => notice)?.notice ?? '',
    message: results.find(({ message }) => message)?.message ?? null,
  };
}
