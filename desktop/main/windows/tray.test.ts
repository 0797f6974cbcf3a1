import { expect, test } from 'vitest';
import type { MenuItem, Tray } from '#platform/shell/shell.ts';
import type { StreamingSnapshot } from '#protocol/streaming-snapshot.ts';
import { createAppTray } from './tray.ts';
import { trayTooltip } from './tray-tooltip.ts';

const ready = { state: 'listening', fallbackState: 'normal', activeCloudHost: null, lastProgress: null } as const;
const live = { ...ready, state: 'live' } as const;

test.each([
  [{ ...ready, state: 'stopped' } as const, 'Vesk.Stream — Listener stopped'],
  [ready, 'Vesk.Stream — Ready (waiting for OBS)'],
  [live, 'Vesk.Stream — Live (local)'],
  [{ ...live, activeCloudHost: 'relay' }, 'Vesk.Stream — Live (cloud)'],
  [{ ...live, activeCloudHost: 'relay', fallbackState: 'local-fallback' as const }, 'Vesk.Stream — Live (⚠ local)'],
  [
    { ...live, fallbackState: 'cloud-failover' as const, lastProgress: { time: '00:12:03', bitrate: '6000' } },
    'Vesk.Stream — Live (⚠ backup cloud) · 00:12:03 · 6000 kb/s',
  ],
])('for %j the tooltip is %j', (snapshot, text) => {
  expect(trayTooltip(snapshot)).toBe(text);
});

test('the menu is rebuilt when a broadcast can be stopped or a box is clicked, but not with every status', () => {
  const menus: (readonly MenuItem[])[] = [];
  let canStop = false;
  let startsWithLogin = true;
  let prefs = {};
  const noOp = () => undefined;
  const { buildTray, refreshTray } = createAppTray({
    createTray: (): Tray => ({
      setToolTip: noOp,
      setMenu: (menu) => void menus.push(menu),
      on: () => noOp,
      destroy: noOp,
      isDestroyed: () => false,
    }),
    icon: '',
    version: '1.2.3',
    environment: undefined,
    canStop: () => canStop,
    showOrCreateMain: noOp,
    openStreamerWindow: noOp,
    stopBroadcast: noOp,
    quit: noOp,
    loginItem: {
      canStartWithLogin: () => true,
      startWithLoginEnabled: () => startsWithLogin,
      setStartWithLogin: noOp, // As if Windows refused to start the app at login.
      initAutoLaunchDefault: noOp,
    },
    preferences: { readPrefs: () => prefs, writePref: (key, value) => void (prefs = { [key]: value }) },
  });
  const item = (label: string) => menus.at(-1)?.find((other) => other.label?.startsWith(label));
  const status = live as unknown as StreamingSnapshot;

  buildTray();
  expect(item('Stop Broadcast')).toMatchObject({ label: 'Stop Broadcast (not live)', isEnabled: false });
  canStop = true;
  for (let count = 0; count < 20; count += 1) refreshTray(status);
  expect(menus).toHaveLength(2);
  expect(item('Stop Broadcast')).toMatchObject({ label: 'Stop Broadcast', isEnabled: true });

  item('Run studio')?.onClick?.(false);
  expect([prefs, item('Run studio')?.isChecked]).toEqual([{ obsAtLaunch: false }, false]);
  item('Start Vesk.Stream')?.onClick?.(false);
  expect(item('Start Vesk.Stream')?.isChecked).toBe(true);
  startsWithLogin = false;
  expect(menus).toHaveLength(4);
});
