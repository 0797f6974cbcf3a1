/** Opens the page of a window and makes it do what the window promises, before anything loads in it. */
import type { BridgeMessage } from '../bridge/messages.ts';
import type { Events } from '../events.ts';
import type { BridgeOptions, Rectangle, WindowEvents } from '../shell.ts';
import { linkBridge, type BridgeLink } from './bridge-link.ts';
import type { DevTools, DevToolsSession } from './devtools.ts';
import { watchNavigation, type LoadPage } from './navigation.ts';
import { watchPage } from './page-events.ts';

export interface PageHandle {
  readonly targetId: string;
  readonly sessionId: string;
}

export interface PageOptions {
  readonly userAgent: string;
  readonly isTransparent: boolean;
  readonly bridge: BridgeOptions | undefined;
  readonly emit: Events<WindowEvents>['emit'];
  readonly isNavigationAllowed: (url: string) => boolean;
  readonly answer: (sent: unknown, url: string) => Promise<BridgeMessage | undefined>;
}

export interface Page extends DevToolsSession {
  readonly targetId: string;
  readonly windowId: number;
  readonly load: LoadPage;
  readonly link: BridgeLink | undefined;
}

export async function createPage(devtools: DevTools, { x, y, width, height }: Rectangle): Promise<PageHandle> {
  const place = { left: x, top: y, width, height };
  const { targetId } = await devtools.send('Target.createTarget', { url: 'about:blank', newWindow: true, ...place });
  const { sessionId } = await devtools.send('Target.attachToTarget', { targetId, flatten: true });
  const { windowId } = await devtools.send('Browser.getWindowForTarget', { targetId });
  await devtools.send('Browser.setContentsSize', { windowId, width, height });
  return { targetId, sessionId };
}

export async function setUpPage(devtools: DevTools, handle: PageHandle, options: PageOptions): Promise<Page> {
  const { targetId, sessionId } = handle;
  const session = devtools.session(sessionId);
  const { bridge, userAgent } = options;
  const background = options.isTransparent ? { color: { r: 0, g: 0, b: 0, a: 0 } } : {};

  const isReady = Promise.all([
    watchNavigation(session, targetId, options.isNavigationAllowed),
    bridge ? linkBridge(session, targetId, bridge, options.answer) : Promise.resolve(undefined),
    watchPage(session, targetId, options.emit),
    session.send('Emulation.setUserAgentOverride', { userAgent }),
    session.send('Emulation.setDefaultBackgroundColorOverride', background),
  ]);
  // A page that another one opened stands still until this, and answers nothing before.
  session.tell('Runtime.runIfWaitingForDebugger');

  const [load, link] = await isReady;
  const { windowId } = await devtools.send('Browser.getWindowForTarget', { targetId });
  return { ...session, targetId, windowId, load, link };
}
