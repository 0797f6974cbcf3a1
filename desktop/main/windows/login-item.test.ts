import { beforeEach, expect, test, vi } from 'vitest';
import { createDesk, createDesktop } from '#platform/shell/chromium/desk.ts';
import type { ShellApp } from '#platform/shell/shell.ts';
import { temporaryFolder } from '../../../test/support/temporary-folder.ts';
import { createPreferences } from '../app/preferences.ts';
import { createLoginItem } from './login-item.ts';

beforeEach(() => {
  vi.stubGlobal('process', Object.create(process, { platform: { value: 'win32' } }));
  return () => void vi.unstubAllGlobals();
});

function install({ isPackaged = true, isStoreBuild = false } = {}) {
  const desk = createDesk();
  const folder = temporaryFolder();
  const startApp = () => {
    const app = { isPackaged, isStoreBuild } as ShellApp;
    const desktop = createDesktop(desk, () => []);
    const loginItem = createLoginItem({ app, desktop, preferences: createPreferences(folder) });
    loginItem.initAutoLaunchDefault();
    return loginItem;
  };
  return { desk, startApp };
}

test('the first start lets Windows start the app at login, and later starts leave the choice to the streamer', () => {
  const { desk, startApp } = install();
  const { setStartWithLogin } = startApp();
  expect(desk.loginItem).toEqual(['--hidden']);
  setStartWithLogin(false);
  expect(startApp().startWithLoginEnabled()).toBe(false);
});

test.each([{ isPackaged: false }, { isStoreBuild: true }])('Windows never starts an app with %j by itself', (build) => {
  const { desk, startApp } = install(build);
  startApp();
  expect(desk.loginItem).toBeNull();
});
