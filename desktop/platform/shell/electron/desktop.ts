import type { Notification, OpenDialogOptions } from 'electron';
import { errorText } from '#shared/error-text.ts';
import { createEvents } from '../events.ts';
import type { ShellDesktop, Tray } from '../shell.ts';
import { isWebAddress } from '../web-address.ts';
import type { Electron } from './electron.ts';
import { buildMenu } from './menu.ts';
import { nativeWindow } from './window.ts';

export function createDesktop(electron: Electron): ShellDesktop {
  const { app, dialog, globalShortcut, screen } = electron;
  /** JavaScript forgets a notification to which nothing refers, and clicks on it would then be lost. */
  const shown = new Set<Notification>();
  return {
    createTray: (icon) => createTray(electron, icon),
    setAppMenu: (items) => electron.Menu.setApplicationMenu(items && buildMenu(electron, items)),
    notify({ title, body, isUrgent, onClick }) {
      if (!electron.Notification.isSupported()) return false;
      const notification = new electron.Notification({
        title,
        body,
        silent: false,
        urgency: isUrgent ? 'critical' : 'normal',
      });
      const forget = () => shown.delete(notification);
      shown.add(notification);
      notification.on('click', () => {
        forget();
        onClick();
      });
      // After its time on the screen, Windows keeps the notification in its notification centre.
      notification.on('close', ({ reason }) => reason === 'timedOut' || forget());
      notification.on('failed', forget);
      notification.show();
      return true;
    },
    async messageBox({ parent, buttons, defaultButton, cancelButton, ...texts }) {
      const box = { ...texts, buttons: [...buttons], defaultId: defaultButton, cancelId: cancelButton, noLink: true };
      const owner = parent && nativeWindow(parent);
      const { response } = await (owner ? dialog.showMessageBox(owner, box) : dialog.showMessageBox(box));
      return response;
    },
    async pickPath({ title, kind, filters = [], parent }) {
      const picker: OpenDialogOptions = {
        title,
        filters: filters.map(({ name, extensions }) => ({ name, extensions: [...extensions] })),
        properties: [kind === 'file' ? 'openFile' : 'openDirectory'],
      };
      const owner = parent && nativeWindow(parent);
      const { filePaths } = await (owner ? dialog.showOpenDialog(owner, picker) : dialog.showOpenDialog(picker));
      return filePaths[0] ?? null;
    },
    openInBrowser(url) {
      if (!isWebAddress(url)) return false;
      const report = (error: unknown) => console.error(`[shell] No browser opened: ${errorText(error)}`);
      electron.shell.openExternal(url).catch(report);
      return true;
    },
    workAreas: () => screen.getAllDisplays().map(({ workArea }) => workArea),
    registerShortcut: (accelerator, listener) => globalShortcut.register(accelerator, listener),
    unregisterShortcut: (accelerator) => globalShortcut.unregister(accelerator),
    blockSuspension: () => electron.powerSaveBlocker.start('prevent-app-suspension'),
    opensAtLogin(args) {
      const registered = app.getLoginItemSettings({ args: [...args] });
      // Electron may have registered the app's path with or without quotes.
      const inQuotes = app.getLoginItemSettings({ path: `"${process.execPath}"` });
      // `executableWillLaunchAtLogin` is false if the user has switched off the app's automatic start in the Task
      // Manager. It is undefined except on Windows.
      const isEnabled = [registered, inQuotes].some(
        ({ executableWillLaunchAtLogin }) => (executableWillLaunchAtLogin as boolean | undefined) !== false,
      );
      return registered.openAtLogin && isEnabled;
    },
    setOpensAtLogin: (isOn, args) => app.setLoginItemSettings({ openAtLogin: isOn, args: isOn ? [...args] : [] }),
  };
}

function createTray(electron: Electron, icon: string): Tray {
  const tray = new electron.Tray(icon);
  const { on, emit } = createEvents<{ click: []; 'double-click': [] }>();
  tray.on('click', () => emit('click'));
  tray.on('double-click', () => emit('double-click'));
  return {
    on,
    setToolTip: (text) => tray.setToolTip(text),
    setMenu: (items) => tray.setContextMenu(buildMenu(electron, items)),
    destroy: () => tray.destroy(),
    isDestroyed: () => tray.isDestroyed(),
  };
}
