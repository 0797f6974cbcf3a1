/** The script of the splash page. */
import { startStatusLine } from './status-line.ts';

interface SplashBridge {
  readonly onStatus: (listener: (status: unknown) => void) => () => void;
}

const line = document.querySelector('#status');
const setStatus = startStatusLine((text) => line && (line.textContent = text));
// Opened in a plain browser, the page has no bridge.
(Reflect.get(window, '__zorvSplash') as SplashBridge | undefined)?.onStatus(setStatus);
