/**
 * Closes the page that Chromium makes when another page asks for a new window; the app opens its own instead, if any.
 * The new page is held before its first request. Closing it at once would let that request go, and the page that asked
 * stands still until the new one runs: so let it run, fail its request, then close it.
 */
import type { DevTools } from './devtools.ts';

/** Longest wait for the new page's first request: an empty page makes none. */
const REQUEST_LIMIT_MS = 1000;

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
