import type { MenuItem, ShellDesktop, Tray } from '#platform/shell/shell.ts';
import type { StreamingSnapshot } from '#protocol/streaming-snapshot.ts';
import { obsAtLaunchEnabled, type Preferences } from '../app/preferences.ts';
import type { LoginItem } from './login-item.ts';
import { trayTooltip } from './tray-tooltip.ts';

export interface TrayWorld {
  readonly preferences: Preferences;
  readonly loginItem: LoginItem;
  readonly createTray: ShellDesktop['createTray'];
  readonly icon: string;
  readonly version: string;
  /** The name of the service's environment. Undefined for the public service. */
  readonly environment: string | undefined;
  /** True while a broadcast is on air, or while the app waits for its picture after a Go Live. */
  readonly canStop: () => boolean;
  readonly showOrCreateMain: () => void;
  readonly openStreamerWindow: () => void;
  readonly stopBroadcast: () => void;
  readonly quit: () => void;
}

export interface AppTray {
  readonly buildTray: () => void;
  readonly refreshTray: (snapshot: StreamingSnapshot) => void;
  readonly destroyTray: () => void;
  readonly hasTray: () => boolean;
}

const SEPARATOR: MenuItem = { type: 'separator' };

export function createAppTray(world: TrayWorld): AppTray {
  let tray: Tray | undefined;
  let shownText = '';
  let isStopShown = false;

  const rebuildTrayMenu = () => {
    isStopShown = world.canStop();
    tray?.setMenu(trayMenu(world, isStopShown, rebuildTrayMenu));
  };

  return {
    buildTray() {
      if (tray) return;
      tray = world.createTray(world.icon);
      tray.setToolTip('Vesk.Stream — Idle');
      // On macOS, a single click opens the icon's menu.
      if (process.platform !== 'darwin') tray.on('click', world.showOrCreateMain);
      tray.on('double-click', world.showOrCreateMain);
      rebuildTrayMenu();
    },
    refreshTray(snapshot) {
      // The media process often sends a status. Each change would make the tooltip flicker and close an open menu.
      const text = trayTooltip(snapshot);
      if (text !== shownText) tray?.setToolTip((shownText = text));
      if (world.canStop() !== isStopShown) rebuildTrayMenu();
    },
    destroyTray() {
      tray?.destroy();
      tray = undefined;
    },
    hasTray: () => tray !== undefined && !tray.isDestroyed(),
  };
}

function trayMenu(world: TrayWorld, canStop: boolean, rebuild: () => void): MenuItem[] {
  const { preferences, loginItem, version, environment } = world;
  const loginLabel = process.platform === 'darwin' ? 'Start Vesk.Stream at Login' : 'Start Vesk.Stream with Windows';
  return [
    { label: `Vesk.Stream Desktop v${version}`, isEnabled: false },
    ...(environment ? [{ label: `⚙ Environment: ${environment}`, isEnabled: false }] : []),
    SEPARATOR,
    { label: 'Show Vesk.Stream', onClick: world.showOrCreateMain },
    { label: 'Open Streamer Mode', onClick: world.openStreamerWindow },
    SEPARATOR,
    {
      label: canStop ? 'Stop Broadcast' : 'Stop Broadcast (not live)',
      isEnabled: canStop,
      onClick: world.stopBroadcast,
    },
    ...(loginItem.canStartWithLogin()
      ? [SEPARATOR, checkbox(loginLabel, loginItem.startWithLoginEnabled(), loginItem.setStartWithLogin, rebuild)]
      : []),
    SEPARATOR,
    checkbox(
      'Run studio (OBS) at launch',
      obsAtLaunchEnabled(preferences.readPrefs()),
      (isChecked) => preferences.writePref('obsAtLaunch', isChecked),
      rebuild,
    ),
    SEPARATOR,
    { label: 'Quit Vesk.Stream Desktop', onClick: world.quit },
  ];
}

/** A click builds the menu anew, so that the box shows what was really set. */
function checkbox(label: string, isChecked: boolean, set: (isChecked: boolean) => void, rebuild: () => void): MenuItem {
  return {
    type: 'checkbox',
    label,
    isChecked,
    onClick(isNowChecked) {
      set(isNowChecked);
      rebuild();
    },
  };
}
