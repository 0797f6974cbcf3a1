/** Sends requests with the cookies of Chromium's windows. Each redirect gets the cookies of its own address. */
import { rejectWithCause } from '#shared/error-text.ts';
import { cookieHeader, readSetCookie } from './cookies.ts';
import type { DevTools } from './devtools.ts';

const MAX_REDIRECTS = 20;

export function createCookieFetch(devtools: DevTools, userAgent: string) {
  const fetchOnce = async (url: string, init: RequestInit): Promise<Response> => {
    const { cookies } = await devtools.send('Storage.getCookies', {});
    const headers = new Headers(init.headers);
    headers.set('user-agent', userAgent);
    headers.set('cookie', cookieHeader(cookies, url));
    const response = await fetch(url, { ...init, headers, redirect: 'manual' }).catch(rejectWithCause);
    const received = response.headers.getSetCookie().map((line) => readSetCookie(line, url, Date.now()));
    // Each cookie is stored on its own: if the browser refuses one cookie, the others are kept.
    await Promise.allSettled(received.map((cookie) => devtools.send('Storage.setCookies', { cookies: [cookie] })));
    return response;
  };

  return async (firstUrl: string, firstInit: RequestInit): Promise<Response> => {
    let url = firstUrl;
    let init = firstInit;
    for (let step = 0; step <= MAX_REDIRECTS; step += 1) {
      const response = await fetchOnce(url, init);
      const { status } = response;
      const location = response.headers.get('location');
      if (status < 300 || status > 399 || !location) return response;
      await response.body?.cancel();
      url = new URL(location, url).href;
      if (status === 303 || (status < 303 && init.method === 'POST')) init = { ...init, method: 'GET', body: null };
    }
    throw new Error('too many redirects');
  };
}
