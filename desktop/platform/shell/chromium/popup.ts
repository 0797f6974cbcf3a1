/**
 * Closes the page that Chromium makes when another page asks for a new window: the app itself decides about windows.
 */
import type { DevTools } from './devtools.ts';

/** Longest wait for the new page's first request: an empty page makes none. */
const REQUEST_LIMIT_MS = 1000;

/**
 * The page that asked stands still until the new page runs, and merely closing the new page would let its first request
 * go out. So the new page runs, its request is refused, and then the page is closed.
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
