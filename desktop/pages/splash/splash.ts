import { startStatusLine } from './status-line.ts';

interface SplashBridge {
  readonly onStatus: (listener: (status: unknown) => void) => () => void;
}

const line = document.querySelector('#status');
const setStatus = startStatusLine((text) => line && (line.textContent = text));
// `__zorvSplash` is missing if a developer opens the page in an ordinary browser.
(Reflect.get(window, '__zorvSplash') as SplashBridge | undefined)?.onStatus(setStatus);
