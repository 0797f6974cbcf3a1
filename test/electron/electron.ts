/**
 * Stands in for Electron, which can't be installed everywhere. This file is the module `electron`, and also the program
 * that runs an app: `node node_modules/electron/index.js <the app's main file>`. It keeps the rules of Electron 45 that
 * the app has to follow, as they stand in Electron's source and documentation.
 */
import { createRequire } from 'node:module';
import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';
import { takeOrders } from '../support/take-orders.ts';
import { app } from './app.ts';
import { openBrowser } from './browser.ts';
import { streamer } from './desktop.ts';

export { app } from './app.ts';
export { BrowserWindow } from './browser-window.ts';
export * from './desktop.ts';
export { ipcMain } from './ipc-main.ts';
export { net, session } from './session.ts';
export { MessageChannelMain, utilityProcess } from './utility-process.ts';

const VERSION = '45.8.2';
const MAIN_MODULE_LIMIT_MS = 10_000;

/** What tests can do with an app that runs on this stand-in. */
const rig = {
  app: { quit: () => app.quit(), endSession: () => app.endSession() },
  streamer,
  windows: { all: () => [...app.windows].map(({ page }) => page) },
};
export type ElectronRig = typeof rig;

/** The updater works as on the system on which it is first used, but the packed app is meant for Windows. */
function chooseWindowsUpdater(main: string): void {
  const { platform } = process;
  Object.defineProperty(process, 'platform', { value: 'win32' });
  Reflect.get(createRequire(main)('electron-updater') as object, 'autoUpdater');
  Object.defineProperty(process, 'platform', { value: platform });
}

async function run(main: string): Promise<void> {
  Object.defineProperty(process, 'versions', { value: { ...process.versions, electron: VERSION } });
  Object.assign(process, { resourcesPath: dirname(app.getAppPath()) });
  process.argv.splice(1, app.isPackaged ? 2 : 1);
  if (process.send) takeOrders(rig);
  if (app.isPackaged) chooseWindowsUpdater(main);
  // Electron becomes ready only after the main module has ended, which includes its top-level `await`.
  const limit = setTimeout(() => {
    console.error(`${main} waits for something that comes only after its end, such as app.whenReady()`);
    process.exit(1);
  }, MAIN_MODULE_LIMIT_MS);
  await import(pathToFileURL(main).href);
  clearTimeout(limit);
  await openBrowser();
  app.isReady = true;
  app.emit('ready');
}

if (require.main === module) void run(process.argv[2] ?? '');
