/** Windows starts the app at login, hidden in the tray. The app turns this on once, then the streamer decides. */
import type { Shell } from '#platform/shell/shell.ts';
import { errorText } from '#shared/error-text.ts';
import type { Preferences } from '../app/preferences.ts';

/** Windows tells only for exactly these arguments whether it starts the app at login. */
const LOGIN_ITEM_ARGS = ['--hidden'];

export interface LoginItemWorld extends Pick<Shell, 'app' | 'desktop'> {
  readonly preferences: Preferences;
}

export interface LoginItem {
  readonly canStartWithLogin: () => boolean;
  readonly startWithLoginEnabled: () => boolean;
  readonly setStartWithLogin: (enabled: boolean) => void;
  readonly initAutoLaunchDefault: () => void;
}

export function startedHidden(): boolean {
  return process.argv.includes('--hidden');
}

export function createLoginItem({ app, desktop, preferences }: LoginItemWorld): LoginItem {
  const canStartWithLogin = () =>
    app.isPackaged && !app.isStoreBuild && (process.platform === 'win32' || process.platform === 'darwin');

  const setStartWithLogin = (enabled: boolean) => {
    try {
      desktop.setOpensAtLogin(enabled, LOGIN_ITEM_ARGS);
    } catch (error) {
      console.error(`[loginItem] setLoginItemSettings failed: ${errorText(error)}`);
    }
  };

  return {
    canStartWithLogin,
    startWithLoginEnabled() {
      try {
        return desktop.opensAtLogin(LOGIN_ITEM_ARGS);
      } catch {
        return false;
      }
    },
    setStartWithLogin,
    initAutoLaunchDefault() {
      if (!canStartWithLogin() || preferences.readPrefs().autoLaunchInitialized === true) return;
      setStartWithLogin(true);
      preferences.writePref('autoLaunchInitialized', true);
    },
  };
}
