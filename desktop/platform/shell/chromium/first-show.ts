/**
 * Waits with a real window until the app shows it, since Chromium shows every window from its start. Until then its page
 * counts as loaded: an app that shows a window once its page is there would wait for good.
 */
import type { Events } from '../events.ts';
import type { WindowEvents, WindowOptions } from '../shell.ts';

/** A splash that gives way at once would only flicker. */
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
