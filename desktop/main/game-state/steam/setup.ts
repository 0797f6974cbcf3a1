/**
 * Makes CS2 and Dota 2 report to the app. That runs in a process of its own, because it may have to wait for the
 * registry, or for a disk that sleeps or is gone.
 */
import { stat } from 'node:fs/promises';
import { sleep } from '#platform/os/sleep.ts';
import type { CfgInstallResult, SteamTitle } from '#protocol/game-state.ts';
import { steamRootCandidates } from '#shared/game-state/steam-library.ts';
import {
  librariesOf,
  mergeInstalls,
  realFiles,
  writeCs2Cfg,
  writeDota2Cfg,
  type CfgInstallOptions,
  type InstallerFiles,
} from './cfg-installer.ts';
import { readSteamRegistry } from './registry.ts';

export interface SteamSetupOrder extends Pick<CfgInstallOptions, 'port' | 'token'> {
  readonly platform: string;
}

export type Installs = Readonly<Record<SteamTitle, CfgInstallResult>>;

export interface SteamSetupWorld {
  readonly env: NodeJS.ProcessEnv;
  /** Shows whether the path's disk answers. A failure, such as "not found", is an answer too. */
  readonly touch: (path: string) => Promise<unknown>;
  /** A disk that slept needs some seconds. */
  readonly diskLimitMs: number;
}

const NOT_FOUND = Object.assign(new Error('the disk does not answer'), { code: 'ENOENT' });

const pc: SteamSetupWorld = { env: process.env, touch: stat, diskLimitMs: 10_000 };

export async function setUpSteamGames(
  { platform, port, token }: SteamSetupOrder,
  log: CfgInstallOptions['log'],
  world = pc,
): Promise<Installs> {
  const registered = platform === 'win32' ? readSteamRegistry() : [];
  const roots = [...new Set([...registered, ...steamRootCandidates({ platform, env: world.env })])];
  const fsImpl = await withoutSilentDisks(roots, log, world);
  const install = (title: SteamTitle, write: typeof writeCs2Cfg) =>
    mergeInstalls(
      title,
      roots.map((steamRoot) => write({ steamRoot, port, token, log, fsImpl })),
    );
  return { cs2: install('cs2', writeCs2Cfg), dota2: install('dota2', writeDota2Cfg) };
}

/** Folders on a disk that doesn't answer count as missing: Steam also lists network disks that are switched off. */
async function withoutSilentDisks(
  roots: readonly string[],
  log: CfgInstallOptions['log'],
  world: SteamSetupWorld,
): Promise<InstallerFiles> {
  const silentRoots = await silentAmong(roots, world);
  const libraries = roots.filter((root) => !silentRoots.includes(root)).flatMap((root) => librariesOf(root, () => {}));
  const silent = [...silentRoots, ...(await silentAmong([...new Set(libraries)], world))];
  if (silent.length > 0) log(`[gsi-cfg] the disk does not answer, so no game is looked for in ${silent.join(', ')}`);
  return {
    ...realFiles,
    statSync(path) {
      if (silent.some((folder) => path.startsWith(folder))) throw NOT_FOUND;
      return realFiles.statSync(path);
    },
  };
}

async function silentAmong(folders: readonly string[], { touch, diskLimitMs }: SteamSetupWorld): Promise<string[]> {
  const answers = await Promise.all(
    folders.map((folder) => {
      const answer = touch(folder).then(
        () => true,
        () => true,
      );
      return Promise.race([answer, sleep(diskLimitMs).then(() => false)]);
    }),
  );
  return folders.filter((_folder, index) => !answers[index]);
}
