/**
 * Closes each window that Chromium opens because a page has asked for a new window. The app itself opens another window
 * in its place, or refuses.
 */
import type { DevTools } from './devtools.ts';

/** A window with an empty page sends no request. */
const REQUEST_LIMIT_MS = 1000;

/**
 * The page that has opened the window would hang if the window never began to load. So the window begins, and is closed
 * once its first request has been refused.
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
