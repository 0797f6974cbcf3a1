/**
 * Chromium can't open hidden windows, so a window opens and loads its page only when the app shows it. But the app may
 * wait for the loaded page before it shows the window, so the page is reported as loaded at once.
 */
import type { Events } from '../events.ts';
import type { WindowEvents, WindowOptions } from '../shell.ts';

/** If the app is ready earlier, its splash screen never opens, because it would only flicker. */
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
