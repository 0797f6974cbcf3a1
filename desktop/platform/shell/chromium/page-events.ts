import type { Events } from '../events.ts';
import type { WindowEvents } from '../shell.ts';
import { isInTrouble } from '../web-request.ts';
import type { DevToolsSession } from './devtools.ts';

export async function watchPage(
  page: DevToolsSession,
  topFrameId: string,
  emit: Events<WindowEvents>['emit'],
): Promise<void> {
  /** False for the blank page with which every window starts, and for the browser's error page. */
  let isRealPage = false;
  let hasPainted = false;

  const paint = () => {
    if (!hasPainted) emit('ready-to-show');
    hasPainted = true;
  };
  page.on('Page.frameNavigated', ({ frame }) => {
    if (frame.id === topFrameId) isRealPage = !frame.unreachableUrl && !/^(about:blank|data:)/.test(frame.url);
  });
  page.on('Page.lifecycleEvent', ({ frameId, name }) => {
    if (isRealPage && frameId === topFrameId && name === 'firstPaint') paint();
  });
  page.on('Page.domContentEventFired', () => isRealPage && emit('dom-ready'));
  page.on('Page.loadEventFired', () => {
    if (!isRealPage) return;
    paint(); // Chromium reports no first paint for a minimized window, so the loaded page counts as painted.
    emit('load');
  });
  page.on('Network.responseReceived', ({ type, frameId, response: { status } }) => {
    if (type === 'Document' && frameId === topFrameId && isInTrouble(status)) emit('load-failed', status);
  });
  page.on('Inspector.targetCrashed', () => emit('page-gone', 'crashed'));

  await Promise.all([
    page.send('Inspector.enable'),
    page.send('Page.enable'),
    page.send('Page.setLifecycleEventsEnabled', { enabled: true }),
  ]);
}
