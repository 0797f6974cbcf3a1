/** Stands in for the tray, menus and dialogs of a real desktop. Tests press the buttons and give the user's answers. */
import { createEvents } from '../events.ts';
import type { DesktopNotification, MenuItem, MessageBox, PathPicker, Rectangle, ShellDesktop, Tray } from '../shell.ts';
import { isWebAddress } from '../web-address.ts';

export interface DeskTray extends Tray {
  readonly toolTip: () => string;
  readonly menu: () => readonly MenuItem[];
  readonly click: () => void;
  readonly doubleClick: () => void;
}

export interface Desk {
  tray: DeskTray | undefined;
  appMenu: readonly MenuItem[] | null;
  readonly notifications: DesktopNotification[];
  readonly messageBoxes: MessageBox[];
  /** Returns the index of the button to press. Presses the cancel button unless a test replaces this function. */
  answerMessageBox: (box: MessageBox) => number | Promise<number>;
  answerPathPicker: (picker: PathPicker) => string | null;
  readonly openedInBrowser: string[];
  /** From the keys to the function that they call. */
  readonly shortcuts: Map<string, () => void>;
  readonly shortcutsOfOthers: Set<string>;
  /** The arguments with which the app starts when the user signs in to the PC, or null if it doesn't start then. */
  loginItem: readonly string[] | null;
}

export function createDesk(): Desk {
  return {
    tray: undefined,
    appMenu: null,
    notifications: [],
    messageBoxes: [],
    answerMessageBox: (box) => box.cancelButton,
    answerPathPicker: () => null,
    openedInBrowser: [],
    shortcuts: new Map(),
    shortcutsOfOthers: new Set(),
    loginItem: null,
  };
}

/** Also finds the item in submenus. */
export function pressMenuItem(menu: readonly MenuItem[], label: string): void {
  const item = findItem(menu, label);
  if (!item || item.isEnabled === false) throw new Error(`No item to press: ${label}`);
  item.onClick?.(item.type === 'checkbox' && !item.isChecked);
}

function findItem(menu: readonly MenuItem[], label: string): MenuItem | undefined {
  return menu.flatMap((item) => [item, ...(item.submenu ?? [])]).find((item) => item.label === label);
}

export function createDesktop(desk: Desk, workAreas: () => readonly Rectangle[]): ShellDesktop {
  let suspensionBlocks = 0;
  return {
    createTray: () => (desk.tray = createTray()),
    setAppMenu(items) {
      desk.appMenu = items;
    },
    notify(notification) {
      console.log(`[notify] ${notification.title}: ${notification.body}`);
      desk.notifications.push(notification);
      return true;
    },
    async messageBox(box) {
      desk.messageBoxes.push(box);
      return desk.answerMessageBox(box);
    },
    pickPath: async (picker) => desk.answerPathPicker(picker),
    openInBrowser(url) {
      if (!isWebAddress(url)) return false;
      desk.openedInBrowser.push(url);
      return true;
    },
    workAreas: () => [...workAreas()],
    registerShortcut(accelerator, listener) {
      if (desk.shortcutsOfOthers.has(accelerator)) return false;
      desk.shortcuts.set(accelerator, listener);
      return true;
    },
    unregisterShortcut: (accelerator) => void desk.shortcuts.delete(accelerator),
    blockSuspension: () => (suspensionBlocks += 1),
    opensAtLogin: (args) => JSON.stringify(desk.loginItem) === JSON.stringify(args),
    setOpensAtLogin(isOn, args) {
      desk.loginItem = isOn ? args : null;
    },
  };
}

function createTray(): DeskTray {
  const { on, emit } = createEvents<{ click: []; 'double-click': [] }>();
  let toolTip = '';
  let menu: readonly MenuItem[] = [];
  let isDestroyed = false;
  return {
    on,
    setToolTip(text) {
      toolTip = text;
    },
    setMenu(items) {
      menu = items;
    },
    destroy() {
      isDestroyed = true;
    },
    isDestroyed: () => isDestroyed,
    toolTip: () => toolTip,
    menu: () => menu,
    click: () => emit('click'),
    doubleClick: () => emit('double-click'),
  };
}
