/** Self-update over `electron-updater`, which checks what it downloaded before it is installed. */
import { createEvents } from '../events.ts';
import type { Updater, UpdaterEvents } from '../shell.ts';

/** What is used of the package's `autoUpdater`. */
export interface UpdateClient {
  autoDownload: boolean;
  autoInstallOnAppQuit: boolean;
  checkForUpdates(): Promise<unknown>;
  quitAndInstall(isSilent: boolean, reopens: boolean): void;
  on(event: 'checking-for-update', listener: () => void): unknown;
  on(event: 'update-available' | 'update-downloaded', listener: (update: { version: string }) => void): unknown;
  on(event: 'update-not-available', listener: () => void): unknown;
  on(event: 'download-progress', listener: (progress: { percent: number }) => void): unknown;
  on(event: 'error', listener: (error: Error) => void): unknown;
}

export function createUpdater(client: UpdateClient): Updater {
  const { on, emit } = createEvents<UpdaterEvents>();
  client.autoDownload = true;
  client.autoInstallOnAppQuit = true;
  client.on('checking-for-update', () => emit('checking'));
  client.on('update-available', ({ version }) => emit('available', version));
  client.on('update-not-available', () => emit('not-available'));
  client.on('download-progress', ({ percent }) => emit('progress', percent));
  client.on('update-downloaded', ({ version }) => emit('downloaded', version));
  client.on('error', (error) => emit('error', error));
  return {
    on,
    async check() {
      await client.checkForUpdates();
    },
    installAndReopen: () => client.quitAndInstall(true, true),
  };
}
