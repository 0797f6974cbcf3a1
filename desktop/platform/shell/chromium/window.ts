/** One window over a page of Chromium. */
import type { BridgeMessage } from '../bridge/messages.ts';
import { createEvents } from '../events.ts';
import type { Rectangle, Sender, ShellWindow, WindowEvents, WindowOptions } from '../shell.ts';
import type { DevTools } from './devtools.ts';
import { createPage, setUpPage, type Page, type PageHandle } from './page.ts';

/** With what a person does to a window, and a test does in their place. */
export interface ChromiumWindow extends ShellWindow {
  readonly minimize: () => void;
  readonly unmaximize: () => void;
  readonly moveTo: (bounds: Rectangle) => void;
  /** Runs an expression in the page, as if after a click, and answers what it, or its promise, comes to. */
  readonly evaluate: (expression: string) => Promise<unknown>;
  /** A PNG of the page. */
  readonly screenshot: () => Promise<Buffer>;
  readonly crashPage: () => void;
}

export interface WindowSetup {
  readonly id: number;
  readonly options: WindowOptions;
  readonly bounds: Rectangle;
  readonly userAgent: string;
  readonly isHeadless: boolean;
  readonly devtools: DevTools;
  /** There already when another page opened this one. */
  readonly openedPage?: PageHandle;
  readonly answer: (sent: unknown, from: Sender) => Promise<BridgeMessage | undefined>;
}

export interface ManagedWindow extends ChromiumWindow {
  readonly options: WindowOptions;
  readonly page: () => PageHandle | undefined;
  /** Whether the next window that the page asked for may open. */
  readonly allowsNewWindow: () => boolean;
  /** To be called when the page has gone, whoever closed it. */
  readonly end: () => void;
  readonly clearHttpCache: () => Promise<void>;
}

const ERROR_CODES: Readonly<Record<string, number>> = {
  'net::ERR_ABORTED': -3,
  'net::ERR_CONNECTION_REFUSED': -102,
  'net::ERR_NAME_NOT_RESOLVED': -105,
};
const OTHER_ERROR = -2;

export function createWindow(setup: WindowSetup): ManagedWindow {
  const { devtools, options } = setup;
  const { on, emit } = createEvents<WindowEvents>();
  let { bounds, userAgent } = setup;
  let isVisible = setup.openedPage !== undefined;
  let isMinimized = false;
  let isMaximized = false;
  let isDestroyed = false;
  let isNavigationAllowed = (_url: string) => true;
  let isNewWindowAllowed = (_url: string) => true;
  const newWindowUrls: string[] = [];
  let handle: PageHandle | undefined;

  const openPage = async (): Promise<Page> => {
    handle = await (setup.openedPage ?? createPage(devtools, bounds));
    devtools.session(handle.sessionId).on('Page.windowOpen', ({ url }) => newWindowUrls.push(url));
    return setUpPage(devtools, handle, {
      userAgent,
      emit,
      isTransparent: options.kind === 'splash',
      bridge: options.bridge,
      isNavigationAllowed: (url) => isNavigationAllowed(url),
      answer: (sent, url) => setup.answer(sent, { window, url }),
    });
  };
  const opened = openPage();
  opened.catch((error: unknown) => isDestroyed || console.error('[shell] A window could not be opened:', error));

  /** The protocol keeps the order in which commands are sent, so nothing here waits for the one before. */
  const onPage = (act: (page: Page) => void) => {
    void opened.then(
      (page) => isDestroyed || act(page),
      () => undefined,
    );
  };

  const setWindowState = (windowState: 'normal' | 'minimized' | 'maximized') =>
    onPage(({ windowId }) => devtools.tell('Browser.setWindowBounds', { windowId, bounds: { windowState } }));
  const applyState = () => {
    if (!isVisible) return;
    if (isMinimized) return setWindowState('minimized');
    setWindowState('normal');
    if (isMaximized) setWindowState('maximized'); // Works only from the normal state.
  };
  // Without a display a hidden page is as good as any, and it paints.
  if (!isVisible && !setup.isHeadless) setWindowState('minimized');

  const window: ManagedWindow = {
    id: setup.id,
    options,
    page: () => handle,
    on,

    userAgent: () => userAgent,
    setUserAgent(newUserAgent) {
      userAgent = newUserAgent;
      onPage((page) => page.tell('Emulation.setUserAgentOverride', { userAgent: newUserAgent }));
    },
    load(url, headers = {}) {
      onPage((page) => {
        const onFailure = (errorText: string | undefined) =>
          errorText && emit('load-failed', ERROR_CODES[errorText] ?? OTHER_ERROR);
        void page.load(url, headers).then(onFailure, () => undefined);
      });
    },
    filterNavigations(isAllowed) {
      isNavigationAllowed = isAllowed;
    },
    filterNewWindows(isAllowed) {
      isNewWindowAllowed = isAllowed;
    },
    allowsNewWindow: () => isNewWindowAllowed(newWindowUrls.shift() ?? ''),
    send: (channel, payload) => onPage((page) => page.link?.send({ channel, payload })),

    show() {
      if (!isVisible) {
        isVisible = true;
        applyState();
      }
      window.focus();
    },
    hide() {
      if (!isVisible) return;
      isVisible = false;
      setWindowState('minimized');
    },
    focus() {
      if (!isVisible) return;
      onPage((page) => page.tell('Page.bringToFront'));
      emit('focus');
    },
    minimize() {
      isMinimized = true;
      applyState();
    },
    restore() {
      isMinimized = false;
      applyState();
    },
    maximize() {
      isMaximized = true;
      applyState();
      emit('maximize');
    },
    unmaximize() {
      isMaximized = false;
      applyState();
      emit('unmaximize');
    },
    moveTo(newBounds) {
      bounds = newBounds;
      const { x: left, y: top, width, height } = newBounds;
      onPage(({ windowId }) => {
        devtools.tell('Browser.setWindowBounds', { windowId, bounds: { left, top } });
        devtools.tell('Browser.setContentsSize', { windowId, width, height });
      });
      emit('move');
      emit('resize');
    },
    close() {
      let isKept = false;
      emit('close', () => {
        isKept = true;
      });
      if (!isKept) window.destroy();
    },
    destroy() {
      void opened.then(
        ({ targetId }) => devtools.tell('Target.closeTarget', { targetId }),
        () => undefined,
      );
      window.end();
    },
    end() {
      if (isDestroyed) return;
      isDestroyed = true;
      isVisible = false;
      emit('closed');
    },

    isVisible: () => isVisible,
    isMinimized: () => isMinimized,
    isMaximized: () => isMaximized,
    isDestroyed: () => isDestroyed,
    normalBounds: () => bounds,

    async clearHttpCache() {
      const page = await opened;
      await page.send('Network.clearBrowserCache');
    },
    async evaluate(expression) {
      const page = await opened;
      const { result, exceptionDetails } = await page.send('Runtime.evaluate', {
        expression,
        awaitPromise: true,
        returnByValue: true,
        userGesture: true,
      });
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      return result.value as unknown;
    },
    async screenshot() {
      const page = await opened;
      const { data } = await page.send('Page.captureScreenshot', { format: 'png' });
      return Buffer.from(data, 'base64');
    },
    crashPage: () => onPage((page) => page.tell('Page.crash')),
  };
  return window;
}
