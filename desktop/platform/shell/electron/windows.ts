/** All windows of the app, including windows that pages have opened, and the answers to the requests of their pages. */
import type { BrowserWindow, WebContents, WebPreferences } from 'electron';
import { createMainEnd } from '../bridge/main-end.ts';
import type { BridgeOptions, ShellWindow, ShellWindows } from '../shell.ts';
import { REQUEST_CHANNEL } from './bridge-channels.ts';
import type { Electron } from './electron.ts';
import { frameOptions, pagePreferences, wrapWindow } from './window.ts';

export function createWindows(electron: Electron, preload: string): ShellWindows {
  const windows = new Map<WebContents, { window: ShellWindow; bridge: BridgeOptions | undefined }>();
  const { handle, answer } = createMainEnd();

  const adopt = (
    native: BrowserWindow,
    preferences: WebPreferences,
    bridge: BridgeOptions | undefined,
  ): ShellWindow => {
    const page = native.webContents;
    const adoptPopup = (popup: BrowserWindow) => adopt(popup, preferences, bridge);
    const window = wrapWindow(native, electron.screen, preferences, bridge, adoptPopup);
    windows.set(page, { window, bridge });
    window.on('closed', () => windows.delete(page));
    return window;
  };

  electron.ipcMain.handle(REQUEST_CHANNEL, async ({ sender, senderFrame }, sent: unknown) => {
    const asking = windows.get(sender);
    if (!asking?.bridge || !senderFrame || senderFrame.parent) return undefined;
    return answer(sent, { window: asking.window, url: senderFrame.url }, asking.bridge);
  });

  return {
    create(options) {
      const webPreferences = pagePreferences(options, preload);
      const native = new electron.BrowserWindow({ ...frameOptions(options), webPreferences });
      return adopt(native, webPreferences, options.bridge);
    },
    all: () => [...windows.values()].map(({ window }) => window),
    handle,
  };
}
