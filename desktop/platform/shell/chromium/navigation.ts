/** Holds up every page that a window is about to load, until the app has decided about the page and its headers. */
import type { DevToolsSession } from './devtools.ts';

/** Resolves with the error's text if the page could not be loaded, else with undefined. */
export type LoadPage = (url: string, headers: Readonly<Record<string, string>>) => Promise<string | undefined>;

export async function watchNavigation(
  page: DevToolsSession,
  topFrameId: string,
  isAllowed: (url: string) => boolean,
): Promise<LoadPage> {
  let isStartedByPage = false;
  let extraHeaders: Readonly<Record<string, string>> = {};

  page.on('Page.frameRequestedNavigation', ({ frameId, disposition }) => {
    if (frameId === topFrameId && disposition === 'currentTab') isStartedByPage = true;
  });
  page.on('Fetch.requestPaused', ({ requestId, frameId, redirectedRequestId, request }) => {
    if (frameId !== topFrameId) return page.tell('Fetch.continueRequest', { requestId });
    if (isStartedByPage && !redirectedRequestId) {
      isStartedByPage = false;
      extraHeaders = {};
      if (!isAllowed(request.url)) return page.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    }
    const headers = Object.entries({ ...request.headers, ...extraHeaders });
    page.tell('Fetch.continueRequest', { requestId, headers: headers.map(([name, value]) => ({ name, value })) });
  });

  await Promise.all([
    page.send('Page.enable'),
    page.send('Fetch.enable', { patterns: [{ resourceType: 'Document', requestStage: 'Request' }] }),
    // The app can't block pages from service workers. Chromium switches the workers off only after `Network.enable`.
    page.send('Network.enable', {}),
    page.send('Network.setBypassServiceWorker', { bypass: true }),
  ]);

  return async (url, headers) => {
    isStartedByPage = false;
    extraHeaders = headers;
    return (await page.send('Page.navigate', { url })).errorText;
  };
}
