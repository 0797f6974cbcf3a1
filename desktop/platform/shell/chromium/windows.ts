/** All windows of the app, those that its pages open included. */
import type { MainEnd } from '../bridge/main-end.ts';
import type { Rectangle, WindowOptions } from '../shell.ts';
import type { DevTools } from './devtools.ts';
import type { PageHandle } from './page.ts';
import { refusePopup } from './popup.ts';
import { createWindow, type ChromiumWindow, type ManagedWindow } from './window.ts';

export interface ChromiumWindows {
  readonly create: (options: WindowOptions) => ChromiumWindow;
  readonly all: () => ChromiumWindow[];
  /** Chromium lets only a page clear the cache that all of them share, so this fails without a window. */
  readonly clearHttpCache: () => Promise<void>;
}

export interface WindowsSetup {
  readonly devtools: DevTools;
  readonly userAgent: string;
  readonly isHeadless: boolean;
  /** Windows without a position are centred here. */
  readonly workArea: Rectangle;
  readonly answer: MainEnd['answer'];
}

const POPUP_SIZE = { width: 800, height: 600 };

export async function createWindows(setup: WindowsSetup): Promise<ChromiumWindows> {
  const { devtools, isHeadless, workArea, answer } = setup;
  const windows = new Set<ManagedWindow>();
  let lastId = 0;

  const open = (options: WindowOptions, userAgent: string, openedPage?: PageHandle): ManagedWindow => {
    const { width, height, bridge, owner } = options;
    const { x, y } = options.position ?? {
      x: workArea.x + Math.max(0, Math.round((workArea.width - width) / 2)),
      y: workArea.y + Math.max(0, Math.round((workArea.height - height) / 2)),
    };
    lastId += 1;
    const window = createWindow({
      id: lastId,
      options,
      userAgent,
      isHeadless,
      devtools,
      bounds: { x, y, width, height },
      answer: async (sent, from) => bridge && answer(sent, from, bridge),
      ...(openedPage && { openedPage }),
    });
    windows.add(window);
    window.on('closed', () => windows.delete(window));
    const stopFollowing = owner?.on('closed', window.destroy);
    window.on('closed', () => stopFollowing?.());
    return window;
  };

  const find = (isWanted: (page: PageHandle) => boolean) =>
    [...windows].find((window) => {
      const page = window.page();
      return page !== undefined && isWanted(page);
    });

  devtools.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId, openerId } }) => {
    if (!openerId) return devtools.session(sessionId).tell('Runtime.runIfWaitingForDebugger');
    const opener = find((page) => page.targetId === openerId);
    if (!opener?.allowsNewWindow()) return refusePopup(devtools, targetId, sessionId);
    const { title, bridge } = opener.options;
    open({ ...POPUP_SIZE, title, ...(bridge && { bridge }) }, opener.userAgent(), { targetId, sessionId });
  });
  devtools.on('Target.detachedFromTarget', ({ sessionId }) => find((page) => page.sessionId === sessionId)?.end());

  // Every new page is held until it is clear who opened it.
  await devtools.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: [{ type: 'page' }, { exclude: true }],
  });

  return {
    create: (options) => open(options, setup.userAgent),
    all: () => [...windows],
    async clearHttpCache() {
      const [window] = windows;
      if (!window) throw new Error('no window to clear the cache from');
      await window.clearHttpCache();
    },
  };
}
