/** Electron opens the app's windows on users' PCs, and an installed Chromium wherever Electron doesn't run. */
import { createChromiumShell, type ChromiumOptions } from './chromium/shell.ts';
import { createElectronShell } from './electron/shell.ts';
import type { Shell } from './shell.ts';

export type * from './shell.ts';

/** The options are only for Chromium. */
export async function createShell(options: ChromiumOptions): Promise<Shell> {
  return process.versions.electron ? createElectronShell() : createChromiumShell(options);
}
