/** Windows knows the app by these ids, for example in the taskbar and in notifications. */
import { appId } from '../../../electron-builder.json';

export const INSTALLED_APP_ID = appId;

export function appUserModelId(isPackaged: boolean): string {
  return isPackaged ? INSTALLED_APP_ID : 'Vesk.Stream';
}
