/** A desktop on which nobody clicks anything, unless a test does. */
import { EventEmitter } from 'node:events';
import { accessSync } from 'node:fs';
import { app } from './app.ts';
import { WORK_AREA } from './browser.ts';

interface MessageBox {
  readonly title: string;
  readonly buttons: readonly string[];
  readonly cancelId: number;
}

/** A test can replace `press`, which returns the index of the pressed button. */
export const streamer = { press: (box: MessageBox) => box.cancelId };

export class Tray extends EventEmitter {
  #isDestroyed = false;

  constructor(icon: string) {
    super();
    app.needReady('Tray');
    accessSync(icon);
  }

  setToolTip = () => undefined;
  setContextMenu = () => undefined;
  destroy = () => void (this.#isDestroyed = true);
  isDestroyed = () => this.#isDestroyed;
}

export class Notification extends EventEmitter {
  static isSupported = () => true;
  show = () => undefined;
}

export const Menu = { setApplicationMenu: () => undefined, buildFromTemplate: (template: unknown) => template };

export const dialog = {
  showMessageBox: async (...args: unknown[]) => ({ response: streamer.press(args.at(-1) as MessageBox) }),
  showOpenDialog: async () => ({ filePaths: [] }),
};

export const globalShortcut = {
  register() {
    app.needReady('globalShortcut');
    return true;
  },
  unregister: () => undefined,
};

export const screen = {
  getAllDisplays() {
    app.needReady('screen');
    return [{ workArea: WORK_AREA }];
  },
};

export const powerSaveBlocker = { start: () => 1 };
export const shell = { openExternal: async () => undefined };
export const autoUpdater = new EventEmitter();
