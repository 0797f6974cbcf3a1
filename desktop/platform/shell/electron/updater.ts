/** The library `electron-updater` downloads new versions, and reports a download only after it has checked the file. */
import { existsSync } from 'node:fs';
import type { AppUpdater } from 'electron-updater';
import { createEvents } from '../events.ts';
import type { Updater, UpdaterEvents } from '../shell.ts';

export function createUpdater(client: AppUpdater): Updater {
  const { on, emit } = createEvents<UpdaterEvents>();
  let installer = '';
  client.autoDownload = true;
  client.autoInstallOnAppQuit = true;
  client.on('checking-for-update', () => emit('checking'));
  client.on('update-available', ({ version }) => emit('available', version));
  client.on('update-not-available', () => emit('not-available'));
  client.on('download-progress', ({ percent }) => emit('progress', percent));
  client.on('update-downloaded', ({ version, downloadedFile }) => {
    installer = downloadedFile;
    emit('downloaded', version);
  });
  client.on('error', (error) => emit('error', error));
  return {
    on,
    async check() {
      await client.checkForUpdates();
    },
    applyUpdateAndRelaunch() {
      // If the installer's file is missing, `quitAndInstall` would end the app without installing anything.
      if (!existsSync(installer)) return false;
      client.quitAndInstall(true, true);
      return true;
    },
    putOff: () => void (client.autoInstallOnAppQuit = false),
  };
}
