/** The app's start, quit and tray menu when it runs with Chromium instead of Electron. */
import { afterEach, expect, test } from 'vitest';
import { pressMenuItem } from '#platform/shell/chromium/desk.ts';
import { eventually } from '../support/eventually.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';
import { createTestShell, type TestShell } from './start-shell.ts';
import { startWebSite, type WebSite } from './web-site.ts';

/**
 * The shells that the current test has started. The hook empties the list as it ends them,
 * including those that the test has already ended itself.
 */
const shells: TestShell[] = [];
let site: WebSite | undefined;

/**
 * Give two launches the same folder to make them starts of the same app. Without one, each launch
 * gets a folder of its own.
 */
function launch(userDataDir = temporaryFolder()): TestShell {
  const shell = createTestShell({ userDataDir });
  shells.push(shell);
  return shell;
}

afterEach(async () => {
  site?.close();
  await Promise.all(shells.splice(0).map((shell) => shell.end()));
});

test('a second start of the app ends at once and tells the first app about itself', async () => {
  const userDataDir = temporaryFolder();
  const first = launch(userDataDir);
  let knocks = 0;
  first.app.onSecondInstance(() => (knocks += 1));
  expect(await first.app.takeInstanceLock()).toBe(true);
  expect(await launch(userDataDir).app.takeInstanceLock()).toBe(false);
  // The first app hears of the second start a little later than the second learns that it has
  // lost.
  await eventually(() => knocks === 1);
  await first.end();
  // The lock has to be free again once its owner has ended, so this third start gets it.
  expect(await launch(userDataDir).app.takeInstanceLock()).toBe(true);
});

test('the app or a window can prevent a quit, and no process of the browser stays after a quit', async () => {
  const { app, windows, hasEnded } = launch();
  await app.whenReady();
  const window = windows.create({ title: 'Main', width: 400, height: 300 });
  const requests: string[] = [];
  let mayQuit = false;
  // Asked anew at each quit. The first is held here; the second passes, but the window refuses to
  // close; the third meets no objection and ends the app. That makes `held`, `let go`, `let go`.
  app.onBeforeQuit((hold) => {
    requests.push(mayQuit ? 'let go' : 'held');
    if (!mayQuit) hold();
  });
  const off = window.on('close', (keepOpen) => keepOpen());
  app.quit();
  expect(window.isDestroyed()).toBe(false);
  mayQuit = true;
  app.quit();
  expect(window.isDestroyed()).toBe(false);
  off();
  app.quit();
  await hasEnded;
  expect(requests).toEqual(['held', 'let go', 'let go']);
  expect(windows.all()).toEqual([]);
});

test('a sign-in survives a restart', async () => {
  site = await startWebSite();
  const userDataDir = temporaryFolder();
  const get = { method: 'GET', headers: {} };
  const before = launch(userDataDir);
  await before.app.whenReady();
  // Chromium may lose its newest cookies if it ends without ever having had a window.
  before.windows.create({ title: 'Main', width: 400, height: 300 });
  await before.session.request(`${site.origin}/login`, get);
  // The first app must have ended before the second starts on the same folder, so that its cookies
  // are on the disk.
  await before.end();
  const after = launch(userDataDir);
  await after.app.whenReady();
  const { body } = await after.session.request(`${site.origin}/api`, get);
  // The string is compared whole, so `sid=abc` has to be the only cookie that is sent.
  expect(JSON.parse(body)).toMatchObject({ cookie: 'sid=abc' });
});

test('a test can click entries of the tray menu and answer message boxes', async () => {
  const { desk, desktop } = launch();
  const tray = desktop.createTray('icon.png');
  const states: boolean[] = [];
  tray.setMenu([
    { label: 'Stop', isEnabled: false },
    { type: 'checkbox', label: 'At launch', isChecked: true, onClick: (isChecked) => states.push(isChecked) },
  ]);
  // A click on a checkbox passes on the new state. The entry was checked, so `onClick` gets false.
  // The disabled entry must throw instead of ignoring the click.
  pressMenuItem(desk.tray?.menu() ?? [], 'At launch');
  expect(states).toEqual([false]);
  expect(() => pressMenuItem(desk.tray?.menu() ?? [], 'Stop')).toThrow();

  const box = {
    type: 'info',
    title: '',
    message: '',
    detail: '',
    buttons: ['Now', 'Later'],
    defaultButton: 0,
  } as const;
  // Unless a test says otherwise, a box is answered with its cancel button, here 1, and not with
  // its default button 0.
  expect(await desktop.messageBox({ ...box, cancelButton: 1 })).toBe(1);
  // The function returns the index of the pressed button, here `Now`.
  desk.answerMessageBox = () => 0;
  expect(await desktop.messageBox({ ...box, cancelButton: 1 })).toBe(0);
});
