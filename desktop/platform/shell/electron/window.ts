import type { BrowserWindow, BrowserWindowConstructorOptions, Screen, WebPreferences } from 'electron';
import { isTrusted } from '../bridge/main-end.ts';
import type { BridgeMessage } from '../bridge/messages.ts';
import { createEvents } from '../events.ts';
import { overlap } from '../overlap.ts';
import type { BridgeOptions, ShellWindow, WindowEvents, WindowOptions } from '../shell.ts';
import { isInTrouble } from '../web-request.ts';
import { ORIGIN_FLAG, PUSH_CHANNEL, SCRIPT_FLAG } from './bridge-channels.ts';

const natives = new WeakMap<ShellWindow, BrowserWindow>();

/** Electron needs its own object to open a dialog or another window that belongs to the window. */
export const nativeWindow = (window: ShellWindow): BrowserWindow | undefined => natives.get(window);

/** Also holds for the pages that the window's page opens. */
export function pagePreferences({ bridge, kind }: WindowOptions, preload: string): WebPreferences {
  const preferences = { contextIsolation: true, nodeIntegration: false, backgroundThrottling: kind !== 'background' };
  if (!bridge) return { ...preferences, sandbox: true };
  const flags = [`${SCRIPT_FLAG}${bridge.script}`, ...bridge.origins.map((origin) => `${ORIGIN_FLAG}${origin}`)];
  // The sandbox would prevent the script that connects the page with the app from being loaded.
  return { ...preferences, preload, sandbox: false, additionalArguments: [...flags, ...(bridge.launchArgs ?? [])] };
}

export function frameOptions(options: WindowOptions): BrowserWindowConstructorOptions {
  const { title, width, height, position, minWidth, minHeight, icon, backgroundColor, hidesMenuBar, owner, kind } =
    options;
  const parent = owner && nativeWindow(owner);
  return {
    title,
    width,
    height,
    show: false,
    skipTaskbar: kind === 'splash' || kind === 'background',
    autoHideMenuBar: hidesMenuBar === true,
    ...position,
    ...(minWidth && { minWidth }),
    ...(minHeight && { minHeight }),
    ...(icon && { icon }),
    ...(backgroundColor && { backgroundColor }),
    ...(parent && { parent }),
    ...(kind === 'splash' && SPLASH),
  };
}

const SPLASH: BrowserWindowConstructorOptions = {
  frame: false,
  transparent: true,
  hasShadow: false,
  resizable: false,
  minimizable: false,
  maximizable: false,
  fullscreenable: false,
  alwaysOnTop: true,
};

export function wrapWindow(
  native: BrowserWindow,
  screen: Screen,
  webPreferences: WebPreferences,
  bridge: BridgeOptions | undefined,
  adoptPopup: (popup: BrowserWindow) => ShellWindow,
): ShellWindow {
  const page = native.webContents;
  const { on, emit } = createEvents<WindowEvents>();
  native.on('close', (event) => emit('close', () => event.preventDefault()));
  native.on('closed', () => emit('closed'));
  native.on('focus', () => emit('focus'));
  native.on('resize', () => emit('resize'));
  native.on('move', () => emit('move'));
  native.on('maximize', () => emit('maximize'));
  native.on('unmaximize', () => emit('unmaximize'));
  native.once('ready-to-show', () => emit('ready-to-show'));
  // The app chooses the titles of its windows. Without this listener, a page could change them.
  native.on('page-title-updated', (event) => event.preventDefault());
  page.on('dom-ready', () => emit('dom-ready'));
  page.on('did-finish-load', () => emit('load'));
  page.on('did-fail-load', (_event, code, _text, _url, isTopFrame) => isTopFrame && emit('load-failed', code));
  page.on('did-navigate', (_event, _url, status) => isInTrouble(status) && emit('load-failed', status));
  page.on('render-process-gone', (_event, { reason }) => emit('page-gone', reason));
  page.on('did-create-window', (native) => {
    const popup = adoptPopup(native);
    popup.setUserAgent(page.getUserAgent());
    emit('window-opened', popup);
  });

  const filterNewWindows = (isAllowed: (url: string) => boolean) =>
    page.setWindowOpenHandler(({ url }) =>
      isAllowed(url) ? { action: 'allow', overrideBrowserWindowOptions: { webPreferences } } : { action: 'deny' },
    );
  filterNewWindows(() => true);

  /** A hidden window is maximized only once it is shown, because Electron would show it at once. */
  let isMaximizedOnceShown = false;

  /** The window may stand on a display that was unplugged. */
  const returnToDisplay = () => {
    const bounds = native.getNormalBounds();
    if (native.isVisible() || screen.getAllDisplays().some(({ workArea }) => overlap(bounds, workArea))) return;
    if (native.isMaximized()) {
      native.unmaximize();
      isMaximizedOnceShown = true;
    }
    native.center();
  };

  const window: ShellWindow = {
    id: native.id,
    on,
    userAgent: () => page.getUserAgent(),
    setUserAgent: (userAgent) => page.setUserAgent(userAgent),
    load(url, headers = {}) {
      const extraHeaders = Object.entries(headers).map(([name, value]) => `${name}: ${value}`);
      // The event `load-failed` reports the error.
      native.loadURL(url, { extraHeaders: extraHeaders.join('\n') }).catch(() => undefined);
    },
    filterNavigations(isAllowed) {
      page.on('will-navigate', (navigation) => {
        if (!isAllowed(navigation.url)) navigation.preventDefault();
      });
    },
    filterNewWindows,
    send(channel, payload) {
      if (!bridge || native.isDestroyed() || page.isCrashed() || !isTrusted(page.mainFrame.url, bridge)) return;
      const message: BridgeMessage = { channel, payload };
      page.send(PUSH_CHANNEL, message);
    },
    show() {
      returnToDisplay();
      native.show();
      if (isMaximizedOnceShown) native.maximize();
      isMaximizedOnceShown = false;
    },
    hide: () => native.hide(),
    focus: () => native.focus(),
    restore: () => native.restore(),
    maximize() {
      if (native.isVisible()) native.maximize();
      else isMaximizedOnceShown = true;
    },
    close: () => native.close(),
    destroy: () => native.isDestroyed() || native.destroy(),
    isVisible: () => native.isVisible(),
    isMinimized: () => native.isMinimized(),
    isMaximized: () => isMaximizedOnceShown || native.isMaximized(),
    isDestroyed: () => native.isDestroyed(),
    normalBounds: () => native.getNormalBounds(),
  };
  natives.set(window, native);
  return window;
}
