/** The ids under which Windows knows this app: in the taskbar, in notifications and as a music player. */
import { appId } from '../../../electron-builder.json';

export const INSTALLED_APP_ID = appId;

export function appUserModelId(isPackaged: boolean): string {
  return isPackaged ? INSTALLED_APP_ID : 'Vesk.Stream';
}
