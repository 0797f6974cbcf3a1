/** All windows of the app, including windows that pages have opened. */
import type { MainEnd } from '../bridge/main-end.ts';
import type { Rectangle, WindowOptions } from '../shell.ts';
import type { AppWindows } from './app-windows.ts';
import type { DevTools } from './devtools.ts';
import { closePopup } from './popup.ts';
import { createWindow, type ChromiumWindow } from './window.ts';

export interface ChromiumWindows {
  readonly create: (options: WindowOptions) => ChromiumWindow;
  readonly all: () => ChromiumWindow[];
  /**
   * Empties the cache that all windows share. Chromium can do that only through a window's page, so the function fails
   * if no window is open.
   */
  readonly clearHttpCache: () => Promise<void>;
}

export interface WindowsSetup {
  readonly devtools: DevTools;
  readonly userAgent: string;
  /** Undefined if all windows stay invisible, as in most tests. */
  readonly appWindows: AppWindows | undefined;
  /** A window without a position opens in the centre of this area. */
  readonly workArea: Rectangle;
  readonly answer: MainEnd['answer'];
}

const POPUP_OPTIONS: WindowOptions = { title: '', width: 800, height: 600 };

export async function createWindows(setup: WindowsSetup): Promise<ChromiumWindows> {
  const { devtools, userAgent, appWindows, workArea, answer } = setup;
  const windows = new Set<ChromiumWindow>();
  let lastId = 0;

  const create = (options: WindowOptions): ChromiumWindow => {
    const { bridge, owner } = options;
    lastId += 1;
    const window = createWindow({
      id: lastId,
      options,
      bounds: boundsOf(options, workArea),
      userAgent,
      appWindows,
      devtools,
      answer: async (sent, from) => bridge && answer(sent, from, bridge),
      openFor(opener, url) {
        const popup = create({ ...POPUP_OPTIONS, ...(bridge && { bridge }) });
        popup.setUserAgent(opener.userAgent());
        popup.load(url);
        popup.show();
        return popup;
      },
    });
    windows.add(window);
    const stopFollowing = owner?.on('closed', window.destroy);
    window.on('closed', () => {
      stopFollowing?.();
      windows.delete(window);
    });
    return window;
  };

  devtools.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId, openerId } }) => {
    if (openerId) closePopup(devtools, targetId, sessionId);
    else devtools.session(sessionId).tell('Runtime.runIfWaitingForDebugger');
  });
  // Chromium must not run a new page before the app knows whether the app itself or another page has opened it.
  await devtools.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: [{ type: 'page' }, { exclude: true }],
  });

  return {
    create,
    all: () => [...windows],
    async clearHttpCache() {
      const [window] = windows;
      if (!window) throw new Error('no window that could clear the cache');
      await window.clearHttpCache();
    },
  };
}

function boundsOf({ width, height, position }: WindowOptions, area: Rectangle): Rectangle {
  const x = area.x + Math.max(0, Math.round((area.width - width) / 2));
  const y = area.y + Math.max(0, Math.round((area.height - height) / 2));
  return { x, y, ...position, width, height };
}
