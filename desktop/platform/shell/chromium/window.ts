/** Joins a page of Chromium and the window around it into one window of the app. */
import { errorText } from '#shared/error-text.ts';
import type { BridgeMessage } from '../bridge/messages.ts';
import { createEvents } from '../events.ts';
import type { Rectangle, Sender, ShellWindow, WindowEvents, WindowOptions } from '../shell.ts';
import type { AppWindows } from './app-windows.ts';
import type { DevTools } from './devtools.ts';
import { awaitFirstShow } from './first-show.ts';
import { createFrame, type Frame, type FrameControl } from './frame.ts';
import { createPageTools, type PageTools } from './page-tools.ts';
import { openPage, type Page } from './page.ts';

/** Tests can also move and minimize the window, and run scripts in its page. */
export interface ChromiumWindow extends ShellWindow, Frame, PageTools {
  readonly clearHttpCache: () => Promise<void>;
}

export interface WindowSetup {
  readonly id: number;
  readonly options: WindowOptions;
  readonly bounds: Rectangle;
  readonly userAgent: string;
  /** Undefined if all windows stay invisible, as in most tests. */
  readonly appWindows: AppWindows | undefined;
  readonly devtools: DevTools;
  readonly answer: (sent: unknown, from: Sender) => Promise<BridgeMessage | undefined>;
  /** Opens the window that the page of `opener` has asked for. */
  readonly openFor: (opener: ShellWindow, url: string) => ShellWindow;
}

const ERROR_CODES: Readonly<Record<string, number>> = {
  'net::ERR_ABORTED': -3,
  'net::ERR_CONNECTION_REFUSED': -102,
  'net::ERR_NAME_NOT_RESOLVED': -105,
};
const OTHER_ERROR = -2;

/** Shown until the page has painted. */
const GROUND = '#141110';

export function createWindow(setup: WindowSetup): ChromiumWindow {
  const { devtools, options, bounds, appWindows } = setup;
  const { kind, title, backgroundColor = GROUND } = options;
  const { on, emit } = createEvents<WindowEvents>();
  let { userAgent } = setup;
  let isDestroyed = false;
  let isNavigationAllowed = (_url: string) => true;
  let isNewWindowAllowed = (_url: string) => true;

  const firstShow = appWindows && kind !== 'background' ? awaitFirstShow(kind, emit) : undefined;
  const opened = Promise.resolve(firstShow?.whenShown).then(() => {
    if (isDestroyed) throw new Error('it is closed already');
    return openPage(devtools, {
      frame: { title, bounds, backgroundColor },
      userAgent,
      appWindows,
      bridge: options.bridge,
      emit,
      isNavigationAllowed: (url) => isNavigationAllowed(url),
      onNewWindow: (url) => isNewWindowAllowed(url) && emit('window-opened', setup.openFor(window, url)),
      answer: (sent, url) => setup.answer(sent, { window, url }),
    });
  });
  const end = () => {
    if (isDestroyed) return;
    isDestroyed = true;
    emit('closed');
  };
  opened.then(
    (page) => page.onEnd(end),
    (error: unknown) => {
      if (!isDestroyed) console.error(`[shell] A window could not be opened: ${errorText(error)}`);
      end();
    },
  );

  /**
   * Calls `act` as soon as the page is open. `act` needn't wait for earlier commands, because Chromium runs commands in
   * the order in which they were sent.
   */
  const onPage = (act: (page: Page) => void) => void opened.then(act, () => undefined);
  const control = controlFrame(devtools, onPage);
  if (appWindows && kind === 'background') control.setState('minimized');

  const frame = createFrame(bounds, control, emit);
  const window: ChromiumWindow = {
    ...frame,
    ...createPageTools(opened),
    id: setup.id,
    on,
    userAgent: () => userAgent,
    setUserAgent(newUserAgent) {
      userAgent = newUserAgent;
      onPage((page) => page.tell('Emulation.setUserAgentOverride', { userAgent: newUserAgent }));
    },
    load(url, headers = {}) {
      const onAnswer = (failure: string | undefined) => {
        if (failure) emit('load-failed', ERROR_CODES[failure] ?? OTHER_ERROR);
      };
      onPage((page) => void page.load(url, headers).then(onAnswer, () => undefined));
      firstShow?.load();
    },
    show() {
      firstShow?.show();
      frame.show();
    },
    filterNavigations(isAllowed) {
      isNavigationAllowed = isAllowed;
    },
    filterNewWindows(isAllowed) {
      isNewWindowAllowed = isAllowed;
    },
    send: (channel, payload) => onPage((page) => page.link?.send({ channel, payload })),
    close() {
      let isKept = false;
      emit('close', () => {
        isKept = true;
      });
      if (!isKept) window.destroy();
    },
    destroy() {
      onPage(({ targetId }) => devtools.tell('Target.closeTarget', { targetId }));
      end();
    },
    isDestroyed: () => isDestroyed,
    async clearHttpCache() {
      const page = await opened;
      await page.send('Network.clearBrowserCache');
    },
  };
  return window;
}

function controlFrame(devtools: DevTools, onPage: (act: (page: Page) => void) => void): FrameControl {
  return {
    setState: (windowState) =>
      onPage(({ windowId }) => devtools.tell('Browser.setWindowBounds', { windowId, bounds: { windowState } })),
    setBounds: ({ x: left, y: top, width, height }) =>
      onPage(({ windowId }) => {
        devtools.tell('Browser.setWindowBounds', { windowId, bounds: { left, top } });
        devtools.tell('Browser.setContentsSize', { windowId, width, height });
      }),
    bringToFront: () => onPage((page) => page.tell('Page.bringToFront')),
  };
}
