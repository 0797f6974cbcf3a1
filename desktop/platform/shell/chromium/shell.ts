/** Opens the app's windows in an installed Chromium instead of Electron, for development and tests. */
import { join } from 'node:path';
import { createMainEnd } from '../bridge/main-end.ts';
import type { Rectangle, Shell } from '../shell.ts';
import { requestText } from '../web-request.ts';
import { createApp } from './app.ts';
import { createAppWindows } from './app-windows.ts';
import { startBrowser, type Browser } from './browser.ts';
import { createCookieFetch } from './cookie-fetch.ts';
import { createDesk, createDesktop, type Desk } from './desk.ts';
import { PERMISSIONS } from './permissions.ts';
import { startUtilityProcess } from './utility-process.ts';
import { createWindows, type ChromiumWindows } from './windows.ts';

export interface ChromiumOptions {
  readonly userDataDir: string;
  readonly version: string;
  readonly isPackaged?: boolean;
  /** On a PC without a display, the app's windows are always invisible. */
  readonly wantsRealWindows?: boolean;
  /** For each display, the area that no taskbar covers. Only used while the app's windows are invisible. */
  readonly workAreas?: readonly Rectangle[];
  /** Called after the app has quit. */
  readonly endProcess?: () => void;
}

export interface ChromiumShell extends Shell {
  readonly desk: Desk;
  readonly windows: Pick<Shell['windows'], 'handle'> & Pick<ChromiumWindows, 'create' | 'all'>;
}

interface Running {
  readonly browser: Browser;
  readonly windows: ChromiumWindows;
  readonly fetch: ReturnType<typeof createCookieFetch>;
}

const WORK_AREA: Rectangle = { x: 0, y: 0, width: 1920, height: 1040 };

export function createChromiumShell(options: ChromiumOptions): ChromiumShell {
  const { userDataDir, version, isPackaged = false } = options;
  let { workAreas = [WORK_AREA] } = options;
  const hasDisplay = Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
  const isHeadless = !(options.wantsRealWindows && hasDisplay);
  const mainEnd = createMainEnd();
  const desk = createDesk();

  let running: Running | undefined;
  const whenRunning = (): Running => {
    if (!running) throw new Error('the app is not ready');
    return running;
  };

  const start = async (switches: readonly string[]) => {
    const browser = await startBrowser({ dataDir: join(userDataDir, 'chromium'), isHeadless, workAreas, switches });
    const { devtools } = browser;
    const { userAgent } = await devtools.send('Browser.getVersion');
    const appWindows = isHeadless ? undefined : await createAppWindows(devtools, join(userDataDir, 'app-windows'));
    if (appWindows) ({ workAreas } = appWindows);
    const windows = await createWindows({
      devtools,
      userAgent,
      appWindows,
      workArea: workAreas[0] ?? WORK_AREA,
      answer: mainEnd.answer,
    });
    running = { browser, windows, fetch: createCookieFetch(devtools, userAgent) };
    devtools.onEnd(() => {
      if (!running) return;
      console.error('[shell] Chromium has ended, and the app ends with it');
      app.quit();
    });
  };
  const stop = async () => {
    if (!running) return;
    const { browser, windows } = running;
    running = undefined;
    for (const window of windows.all()) window.destroy();
    await browser.close();
  };

  const app = createApp({
    version,
    isPackaged,
    userDataDir,
    start,
    stop,
    endProcess: options.endProcess ?? (() => process.exit()),
    windows: () => running?.windows.all() ?? [],
  });

  return {
    app,
    desk,
    windows: {
      create: (windowOptions) => whenRunning().windows.create(windowOptions),
      all: () => running?.windows.all() ?? [],
      handle: mainEnd.handle,
    },
    session: {
      grantPermissionsTo(origin) {
        whenRunning().browser.devtools.tell('Browser.grantPermissions', { origin, permissions: PERMISSIONS });
      },
      clearHttpCache: async () => whenRunning().windows.clearHttpCache(),
      // Chromium has no command for this, but writes its cookies when it is closed.
      saveCookies: () => Promise.resolve(),
      request: async (url, request) => requestText(whenRunning().fetch, url, request),
    },
    desktop: createDesktop(desk, () => workAreas),
    startUtilityProcess,
    ownProgram: { path: process.execPath, scriptEnv: {}, variablePrefix: 'NODE_' },
  };
}
