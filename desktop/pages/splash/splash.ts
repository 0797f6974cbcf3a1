/** Shows a changing line of text on the splash screen until the app is ready. */
import { startStatusLine } from './status-line.ts';

interface SplashBridge {
  readonly onStatus: (listener: (status: unknown) => void) => () => void;
}

const line = document.querySelector('#status');
const setStatus = startStatusLine((text) => line && (line.textContent = text));
// If a developer opens the page in an ordinary browser, the object `__zorvSplash` is missing.
(Reflect.get(window, '__zorvSplash') as SplashBridge | undefined)?.onStatus(setStatus);
