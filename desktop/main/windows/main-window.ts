/** The main window shows the service's web app. If the streamer closes it, the tray icon brings it back. */
import { createEvents, type Events } from '#platform/shell/events.ts';
import type { Rectangle, ShellWindow } from '#platform/shell/shell.ts';
import type { Preferences } from '../app/preferences.ts';
import type { FirstReveal } from './first-reveal.ts';
import { MIN_SIZE, restoreMainBounds } from './main-bounds.ts';
import { bringToFront, hideInsteadOfClosing, isLoadFailure, type OpenServiceWindow } from './service-window.ts';

const SAVE_AFTER_MS = 500;
const REVEAL_LIMIT_MS = 8000;

export interface MainWindowWorld {
  readonly preferences: Preferences;
  readonly openServiceWindow: OpenServiceWindow;
  readonly workAreas: () => readonly Rectangle[];
  readonly firstReveal: Pick<FirstReveal, 'reach' | 'isOver'>;
  /** The section of the web app that opens first, such as "#stream". Empty for the web app's start page. */
  readonly deepLink: string;
  readonly canHide: () => boolean;
  readonly routeNavigation: (window: ShellWindow) => void;
  readonly onClosed: () => void;
}

export interface MainWindowEvents {
  created: [];
  focus: [];
}

export interface MainWindows {
  /** Also reports main windows that open later. */
  readonly onMainWindow: Events<MainWindowEvents>['on'];
  readonly createMainWindow: (options?: { show?: boolean }) => void;
  readonly showOrCreateMain: () => void;
  readonly persistMainBounds: () => void;
  readonly mainWindow: () => ShellWindow | undefined;
}

export function createMainWindows(world: MainWindowWorld): MainWindows {
  const { preferences, openServiceWindow, workAreas, firstReveal } = world;
  let window: ShellWindow | undefined;
  let saving: NodeJS.Timeout | undefined;
  const events = createEvents<MainWindowEvents>();

  const persistMainBounds = () => {
    clearTimeout(saving);
    if (!window) return;
    const { x, y, width, height } = window.normalBounds();
    preferences.writePref('mainWindowBounds', { x, y, width, height, maximized: window.isMaximized() });
  };
  const scheduleBoundsSave = () => {
    clearTimeout(saving);
    saving = setTimeout(persistMainBounds, SAVE_AFTER_MS);
  };

  const createMainWindow = ({ show = true } = {}) => {
    const { maximized, ...bounds } = restoreMainBounds(preferences.readPrefs().mainWindowBounds, workAreas);
    const created = openServiceWindow({
      title: 'Vesk.Stream',
      ...bounds,
      minWidth: MIN_SIZE.width,
      minHeight: MIN_SIZE.height,
      section: world.deepLink,
    });
    window = created;
    world.routeNavigation(created);
    if (show && firstReveal.isOver()) showWhenReady(created);
    else if (show) followFirstLoad(created, firstReveal);
    if (maximized) created.maximize();

    for (const event of ['resize', 'move'] as const) created.on(event, scheduleBoundsSave);
    for (const event of ['maximize', 'unmaximize', 'close'] as const) created.on(event, persistMainBounds);
    created.on('focus', () => events.emit('focus'));
    hideInsteadOfClosing(created, world.canHide);
    created.on('closed', () => {
      clearTimeout(saving);
      window = undefined;
      world.onClosed();
    });
    events.emit('created');
  };

  return {
    onMainWindow: events.on,
    createMainWindow,
    showOrCreateMain: () => (window ? bringToFront(window) : createMainWindow()),
    persistMainBounds,
    mainWindow: () => window,
  };
}

function followFirstLoad(window: ShellWindow, firstReveal: Pick<FirstReveal, 'reach' | 'isOver'>): void {
  const off = window.on('load', () => {
    off();
    firstReveal.reach('shellLoaded');
  });
  window.on('load-failed', (code) => {
    if (!isLoadFailure(code) || firstReveal.isOver()) return;
    console.warn(`[splash] main window load failed (code ${code}) — revealing anyway`);
    firstReveal.reach('loadFailed');
  });
}

/** For windows that open after the splash screen is gone. */
function showWhenReady(window: ShellWindow): void {
  const show = () => {
    clearTimeout(limit);
    for (const off of listeners.splice(0)) off();
    if (!window.isDestroyed() && !window.isVisible()) bringToFront(window);
  };
  const limit = setTimeout(show, REVEAL_LIMIT_MS);
  const listeners = [
    window.on('ready-to-show', show),
    window.on('load', show),
    window.on('load-failed', (code) => isLoadFailure(code) && show()),
    window.on('closed', () => clearTimeout(limit)),
  ];
}
