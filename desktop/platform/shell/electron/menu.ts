import type { Menu, MenuItemConstructorOptions } from 'electron';
import type { MenuItem, MenuRole } from '../shell.ts';
import type { Electron } from './electron.ts';

export function buildMenu(electron: Electron, items: readonly MenuItem[]): Menu {
  /** Electron has no roles for going back and forward. */
  const actionOf = (role: MenuRole): MenuItemConstructorOptions => {
    const history = () => electron.BrowserWindow.getFocusedWindow()?.webContents.navigationHistory;
    if (role === 'back') return { click: () => history()?.goBack() };
    if (role === 'forward') return { click: () => history()?.goForward() };
    return { role };
  };
  const toElectron = (item: MenuItem): MenuItemConstructorOptions => {
    const { type, label, isEnabled, isChecked, accelerator, role, submenu, onClick } = item;
    return {
      ...(type && { type }),
      ...(label && { label }),
      ...(isEnabled !== undefined && { enabled: isEnabled }),
      ...(isChecked !== undefined && { checked: isChecked }),
      ...(accelerator && { accelerator }),
      ...(submenu && { submenu: submenu.map(toElectron) }),
      ...(onClick && { click: ({ checked }) => onClick(checked) }),
      ...(role && actionOf(role)),
    };
  };
  return electron.Menu.buildFromTemplate(items.map(toElectron));
}
