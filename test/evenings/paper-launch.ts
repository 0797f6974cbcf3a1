/**
 * Simulates the processes, ports and files with which the app starts its hidden OBS. Tests must import this file before
 * the app's code.
 */
import type fs from 'node:fs';
import type promises from 'node:fs/promises';
import { vi } from 'vitest';
import type { StartedObs } from '../../desktop/main/managed-obs/launch/connect.ts';
import { ROAMING_FOLDER } from './paper-disk.ts';
import type { PaperStudio } from './paper-studio.ts';

/** The hidden OBS of the evening that is being played. Tests play only one evening at a time. */
export const thisEvening: { studio?: PaperStudio } = {};

vi.stubEnv('APPDATA', ROAMING_FOLDER);
vi.mock('node:fs', async (original) => (await import('./paper-disk.ts')).withPaperDisk(await original<typeof fs>()));
vi.mock('node:fs/promises', async (original) =>
  (await import('./paper-disk.ts')).withPaperDiskAsync(await original<typeof promises>()),
);
vi.mock('../../desktop/main/managed-obs/install/install.ts', async () => {
  const { OBS_FOLDER: folder } = await import('./paper-disk.ts');
  return {
    prepareInstall: () => Promise.resolve({ baseDir: folder, physicalBaseDir: folder }),
    obsExePath: () => folder,
  };
});
vi.mock('../../desktop/main/managed-obs/install/reaper.ts', () => ({ reapManagedObs: () => Promise.resolve() }));
vi.mock('../../desktop/main/managed-obs/launch/control-port.ts', () => ({
  chooseControlPort: (port: number) => Promise.resolve(port),
}));
vi.mock('../../desktop/main/managed-obs/launch/obs-program.ts', () => ({
  startObsProgram: () => Promise.resolve(thisEvening.studio?.startProgram()),
}));
vi.mock('../../desktop/main/managed-obs/launch/connect.ts', () => ({
  connectWithRetry: (started: StartedObs) => thisEvening.studio?.connect(started),
}));
