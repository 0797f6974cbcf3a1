/** Opens an empty window, and connects it to the app before its page loads. */
import type { BridgeMessage } from '../bridge/messages.ts';
import type { Events } from '../events.ts';
import type { BridgeOptions, WindowEvents } from '../shell.ts';
import type { AppWindows, NewFrame } from './app-windows.ts';
import { linkBridge, type BridgeLink } from './bridge-link.ts';
import type { DevTools, DevToolsSession } from './devtools.ts';
import { watchNavigation, type LoadPage } from './navigation.ts';
import { watchPage } from './page-events.ts';

export interface PageOptions {
  readonly frame: NewFrame;
  readonly userAgent: string;
  /** Undefined if all windows stay invisible, as in most tests. */
  readonly appWindows: AppWindows | undefined;
  /**
   * If undefined, the page gets no bridge, and `link` is undefined as well.
   */
  readonly bridge: BridgeOptions | undefined;
  readonly emit: Events<WindowEvents>['emit'];
  readonly isNavigationAllowed: (url: string) => boolean;
  readonly onNewWindow: (url: string) => void;
  readonly answer: (sent: unknown, url: string) => Promise<BridgeMessage | undefined>;
}

export interface Page extends DevToolsSession {
  readonly targetId: string;
  readonly windowId: number;
  /**
   * Use this instead of sending `Page.navigate` directly: it also sets the headers for the new
   * page and marks the load as started by the app, so `isNavigationAllowed` isn't asked.
   */
  readonly load: LoadPage;
  readonly link: BridgeLink | undefined;
}

/**
 * Resolves once the window exists and its listeners are in place. The app's page isn't loaded yet;
 * that takes a call of `load`.
 */
export async function openPage(devtools: DevTools, options: PageOptions): Promise<Page> {
  const { frame, bridge, userAgent, appWindows } = options;
  // Expects `#` and six hex digits: `#1e2030` becomes 30, 32 and 48.
  const [r = 0, g = 0, b = 0] = Buffer.from(frame.backgroundColor.slice(1), 'hex');
  const { x: left, y: top, width, height } = frame.bounds;
  const place = { newWindow: true, left, top, width, height };
  const { targetId } = appWindows
    ? await appWindows.open(frame)
    : await devtools.send('Target.createTarget', { url: 'about:blank', ...place });
  const { sessionId } = await devtools.send('Target.attachToTarget', { targetId, flatten: true });
  const { windowId } = await devtools.send('Browser.getWindowForTarget', { targetId });

  // This only looks up the session, which is registered when Chromium reports the attachment. If
  // the page has closed meanwhile, the session has already ended, and the commands below reject.
  const session = devtools.session(sessionId);
  session.on('Page.windowOpen', ({ url }) => options.onNewWindow(url));
  // A page stands still until somebody answers its message box, and without a display nobody can see the box.
  const answerDialog = () => session.tell('Page.handleJavaScriptDialog', { accept: true });
  if (!appWindows) session.on('Page.javascriptDialogOpening', answerDialog);
  // Chromium uses the target's id for the top frame, too, so the watchers can tell this frame from
  // embedded ones. If one of these steps fails, `openPage` rejects.
  const [load, link] = await Promise.all([
    watchNavigation(session, targetId, options.isNavigationAllowed),
    bridge ? linkBridge(session, targetId, bridge, options.answer) : Promise.resolve(undefined),
    watchPage(session, targetId, options.emit),
    session.send('Emulation.setUserAgentOverride', { userAgent }),
    session.send('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b } }),
    devtools.send('Browser.setContentsSize', { windowId, width, height }),
  ]);
  // Copying the session's methods works because they are closures that don't use `this`.
  return { ...session, targetId, windowId, load, link };
}
