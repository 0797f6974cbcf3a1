/** Cookies, cache and permissions of all windows, and requests with them. */
import { request } from 'node:http';
import { createCookieFetch } from '../../desktop/platform/shell/chromium/cookie-fetch.ts';
import { PERMISSIONS } from '../../desktop/platform/shell/chromium/permissions.ts';
import { app } from './app.ts';
import { browser } from './browser.ts';

type CheckHandler = (page: null, permission: string, origin: string) => boolean;

let isGranted: CheckHandler = () => true;
const cache = new Map<string, Response>();

export const defaultSession = {
  setPermissionRequestHandler: () => undefined,
  setPermissionCheckHandler(handler: CheckHandler) {
    isGranted = handler;
    browser().devtools.tell('Browser.resetPermissions', {});
  },
  grantTo(origin: string) {
    if (!isGranted(null, 'media', origin)) return;
    browser().devtools.tell('Browser.grantPermissions', { origin, permissions: PERMISSIONS });
  },
  async clearCache() {
    cache.clear();
    const [window] = app.windows;
    await window?.page.clearHttpCache();
  },
  cookies: { flushStore: async () => undefined },
  async fetch(url: string, { signal, ...init }: RequestInit): Promise<Response> {
    const kept = init.cache === 'no-store' ? undefined : cache.get(url);
    if (kept) return kept.clone();
    // Electron doesn't pass on the reason for which a request is aborted.
    const aborting = new AbortController();
    signal?.addEventListener('abort', () => aborting.abort());
    const { devtools, userAgent } = browser();
    const response = await createCookieFetch(devtools, userAgent)(url, { ...init, signal: aborting.signal });
    if (response.headers.get('cache-control')?.includes('max-age')) cache.set(url, response.clone());
    return response;
  },
};

export const session = {
  get defaultSession() {
    app.needReady('session');
    return defaultSession;
  },
  fromPartition: () => undefined,
};

/** Only the updater asks in this way. */
export const net = { request };
