/**
 * Opens a real window only when the app shows it, because Chromium can't open a hidden window. Until then, tells the
 * app that the page has loaded, because the app may wait for the page before it shows the window.
 */
import type { Events } from '../events.ts';
import type { WindowEvents, WindowOptions } from '../shell.ts';

/**
 * How long to wait before a splash screen is shown. If the splash screen closed again at once, it would only flicker.
 */
const SPLASH_AFTER_MS = 500;

export interface FirstShow {
  readonly whenShown: Promise<void>;
  readonly show: () => void;
  readonly load: () => void;
}

export function awaitFirstShow(kind: WindowOptions['kind'], emit: Events<WindowEvents>['emit']): FirstShow {
  let isShown = false;
  let open = () => {};
  const pretendLoaded = () => {
    for (const event of ['ready-to-show', 'dom-ready', 'load'] as const) emit(event);
  };
  return {
    whenShown: new Promise<void>((resolve) => (open = resolve)),
    show() {
      isShown = true;
      setTimeout(open, kind === 'splash' ? SPLASH_AFTER_MS : 0);
    },
    load() {
      if (!isShown) setImmediate(pretendLoaded);
    },
  };
}
