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
 * Closes a window that a page has opened. Before that, the window runs until it requests something, and this request is
 * refused. If the window never ran, the page that opened it would stand still.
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
