/** The web app's streaming page in windows of its own: Streamer Mode, which is large, and the small preview. */
import type { ShellWindow } from '#platform/shell/shell.ts';
import { bringToFront, hideInsteadOfClosing, type OpenServiceWindow } from './service-window.ts';

export interface StreamerWindowWorld {
  readonly openServiceWindow: OpenServiceWindow;
  readonly mainWindow: () => ShellWindow | undefined;
  readonly canHide: () => boolean;
  readonly routeNavigation: (window: ShellWindow) => void;
}

export interface StreamerWindows {
  readonly openStreamerWindow: () => void;
  readonly openPreview: () => { ok: true; already?: true };
}

export function createStreamerWindows(world: StreamerWindowWorld): StreamerWindows {
  const { openServiceWindow, mainWindow, canHide, routeNavigation } = world;
  let streamerWindow: ShellWindow | undefined;
  let previewWindow: ShellWindow | undefined;

  const createStreamerWindow = () => {
    const created = openServiceWindow({
      title: 'Vesk.Stream — Streamer Mode',
      width: 1000,
      height: 720,
      minWidth: 1000,
      minHeight: 640,
      hidesMenuBar: true,
      section: '/streaming',
    });
    streamerWindow = created;
    routeNavigation(created);
    hideInsteadOfClosing(created, canHide);
    created.on('closed', () => {
      streamerWindow = undefined;
    });
    bringToFront(created);
  };

  const createPreviewWindow = () => {
    const owner = streamerWindow ?? mainWindow();
    const created = openServiceWindow({
      title: 'Vesk.Stream Preview',
      width: 700,
      height: 420,
      minWidth: 320,
      minHeight: 200,
      hidesMenuBar: true,
      section: '/streaming?preview=popout',
      ...(owner && { owner }),
    });
    previewWindow = created;
    created.on('closed', () => {
      previewWindow = undefined;
    });
    bringToFront(created);
  };

  return {
    openStreamerWindow: () => (streamerWindow ? bringToFront(streamerWindow) : createStreamerWindow()),
    openPreview() {
      if (previewWindow) {
        bringToFront(previewWindow);
        return { ok: true, already: true };
      }
      createPreviewWindow();
      return { ok: true };
    },
  };
}
