/**
 * Closes each window that Chromium opens because a page has asked for a new window. The app itself opens another window
 * in its place, or refuses.
 */
import type { DevTools } from './devtools.ts';

/**
 * How long the app waits for the first request of a window that a page has opened. A window with an empty page sends
 * none.
 */
const REQUEST_LIMIT_MS = 1000;

/**
 * Closes a window that a page has opened. The page would hang if its new window never began to load. The app therefore
 * lets the window begin, refuses its first request, and then closes it.
 */
export function closePopup(devtools: DevTools, targetId: string, sessionId: string): void {
  const popup = devtools.session(sessionId);
  const close = () => {
    clearTimeout(limit);
    devtools.tell('Target.closeTarget', { targetId });
  };
  const limit = setTimeout(close, REQUEST_LIMIT_MS).unref();
  popup.on('Fetch.requestPaused', ({ requestId }) => {
    void popup.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }).then(close, close);
  });
  popup.tell('Fetch.enable', {});
  popup.tell('Runtime.runIfWaitingForDebugger');
}
