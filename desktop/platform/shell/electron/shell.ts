/** The shell on users' PCs. No code outside this folder uses Electron. */
import { fileURLToPath } from 'node:url';
import type { Shell } from '../shell.ts';
import { createApp } from './app.ts';
import { createDesktop } from './desktop.ts';
import { createSession } from './session.ts';
import { startUtilityProcess } from './utility-process.ts';
import { createWindows } from './windows.ts';

/** The build puts this file beside the file with this code. */
const PRELOAD = fileURLToPath(new URL('./preload.cjs', import.meta.url));

export async function createElectronShell(): Promise<Shell> {
  const electron = await import('electron');
  return {
    app: createApp(electron),
    windows: createWindows(electron, PRELOAD),
    session: createSession(electron),
    desktop: createDesktop(electron),
    startUtilityProcess: (options) => startUtilityProcess(electron, options),
    ownProgram: {
      path: process.execPath,
      scriptEnv: { ELECTRON_RUN_AS_NODE: '1' },
      variablePrefix: 'ELECTRON_',
    },
  };
}
