/** Electron's windows, whose pages are those of an invisible Chromium. */
import { EventEmitter } from 'node:events';
import type { DevTools } from '../../desktop/platform/shell/chromium/devtools.ts';
import { createWindow, type ChromiumWindow } from '../../desktop/platform/shell/chromium/window.ts';
import type { Rectangle } from '../../desktop/platform/shell/shell.ts';
import { app, isPrevented } from './app.ts';
import { browser, WORK_AREA } from './browser.ts';
import { ipcMain } from './ipc-main.ts';
import { type PreloadLink, runPreload, type WebPreferences } from './preload.ts';
import { defaultSession } from './session.ts';

interface Options extends Partial<Rectangle> {
  readonly title?: string;
  readonly backgroundColor?: string;
  readonly parent?: BrowserWindow;
  readonly webPreferences?: WebPreferences;
}

type OpenHandler = (details: { url: string }) => {
  readonly action: 'allow' | 'deny';
  readonly overrideBrowserWindowOptions?: Options;
};

let lastId = 0;

class WebContents extends EventEmitter {
  readonly #page: () => ChromiumWindow;
  link: PreloadLink | undefined;
  openHandler: OpenHandler = () => ({ action: 'allow' });

  constructor(page: () => ChromiumWindow) {
    super();
    this.#page = page;
  }

  get mainFrame() {
    return { url: this.link?.url() ?? '', parent: null };
  }

  getUserAgent = () => this.#page().userAgent();
  setUserAgent = (userAgent: string) => this.#page().setUserAgent(userAgent);
  setWindowOpenHandler = (handler: OpenHandler) => void (this.openHandler = handler);
  isCrashed = () => false;
  send = (channel: string, ...args: unknown[]) => this.link?.send(channel, ...(structuredClone(args) as unknown[]));
  executeJavaScript = (script: string) => this.#page().evaluate(script);
  capturePage = async () => {
    const png = await this.#page().screenshot();
    return { toPNG: () => png };
  };
  forcefullyCrashRenderer = () => void this.#page().crashPage();
}

export class BrowserWindow extends EventEmitter {
  readonly id = (lastId += 1);
  readonly webContents = new WebContents(() => this.page);
  readonly #page: ChromiumWindow;
  /** What the app has last answered to a page that wanted to open a window. */
  #popupOptions: Options = {};

  constructor(options: Options = {}) {
    super();
    app.needReady('BrowserWindow');
    const { title = '', width = 800, height = 600, backgroundColor, webPreferences = {}, parent } = options;
    const x = options.x ?? Math.round((WORK_AREA.width - width) / 2);
    const y = options.y ?? Math.round((WORK_AREA.height - height) / 2);
    const { devtools, userAgent } = browser();
    this.#page = createWindow({
      id: this.id,
      options: { title, width, height, ...(backgroundColor && { backgroundColor }) },
      bounds: { x, y, width, height },
      userAgent,
      appWindows: undefined,
      devtools: this.#withPreload(devtools, webPreferences),
      answer: async () => undefined,
      openFor: (_opener, url) => this.#openPopup(url).page,
    });
    this.#passEventsOn();
    app.windows.add(this);
    parent?.on('closed', () => this.destroy());
    app.emit('browser-window-created', {}, this);
  }

  /** Adds the preload script to the new page before the page can load anything. */
  #withPreload(devtools: DevTools, preferences: WebPreferences): DevTools {
    const send: DevTools['send'] = async (method, ...params) => {
      const result = await devtools.send(method, ...params);
      if (method !== 'Target.createTarget') return result;
      const { targetId } = result as { targetId: string };
      const { sessionId } = await devtools.send('Target.attachToTarget', { targetId, flatten: true });
      this.webContents.link = await runPreload(devtools.session(sessionId), preferences, ({ channel, args }, url) =>
        ipcMain.answer(channel, { sender: this.webContents, senderFrame: { url, parent: null } }, args),
      );
      return result;
    };
    return { ...devtools, send };
  }

  #openPopup(url: string): BrowserWindow {
    const popup = new BrowserWindow(this.#popupOptions);
    this.webContents.emit('did-create-window', popup, { url });
    void popup.loadURL(url);
    return popup;
  }

  #passEventsOn(): void {
    const { webContents } = this;
    const page = this.#page;
    for (const event of ['focus', 'resize', 'move', 'maximize', 'unmaximize', 'ready-to-show'] as const) {
      page.on(event, () => this.emit(event));
    }
    page.on('closed', () => {
      app.windows.delete(this);
      this.emit('closed');
    });
    page.on('dom-ready', () => webContents.emit('dom-ready'));
    page.on('load', () => webContents.emit('did-finish-load'));
    page.on('load-failed', (code) => {
      if (code < 0) webContents.emit('did-fail-load', {}, code, '', '', true);
      else webContents.emit('did-navigate', {}, webContents.mainFrame.url, code);
    });
    page.on('page-gone', (reason) => webContents.emit('render-process-gone', {}, { reason }));
    page.filterNavigations((url) => !isPrevented(webContents, 'will-navigate', { url }));
    page.filterNewWindows((url) => {
      const { action, overrideBrowserWindowOptions = {} } = webContents.openHandler({ url });
      this.#popupOptions = overrideBrowserWindowOptions;
      return action === 'allow';
    });
  }

  get page(): ChromiumWindow {
    if (this.isDestroyed()) throw new TypeError('Object has been destroyed');
    return this.#page;
  }

  async loadURL(url: string, { extraHeaders = '' } = {}): Promise<void> {
    defaultSession.grantTo(new URL(url).origin);
    const lines = extraHeaders.split('\n').filter(Boolean);
    this.page.load(url, Object.fromEntries(lines.map((line) => line.split(': ') as [string, string])));
  }

  close(): void {
    if (!isPrevented(this, 'close')) this.page.destroy();
  }

  static getFocusedWindow = () => null;
  destroy = () => this.#page.destroy();
  isDestroyed = () => this.#page.isDestroyed();
  show = () => this.page.show();
  hide = () => this.page.hide();
  focus = () => this.page.focus();
  restore = () => this.page.restore();
  maximize = () => this.page.maximize();
  unmaximize = () => this.page.unmaximize();
  center = () => this.page.moveTo({ ...this.page.normalBounds(), x: 0, y: 0 });
  getNormalBounds = () => this.page.normalBounds();
  isVisible = () => this.page.isVisible();
  isMinimized = () => this.page.isMinimized();
  isMaximized = () => this.page.isMaximized();
}
