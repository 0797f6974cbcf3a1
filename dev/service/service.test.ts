import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Service, startService } from './service.ts';

let service: Service;
beforeEach(async () => {
  service = await startService();
});
// Returning the promise makes the runner wait until the server has closed, which also cuts a
// connection that is still without an answer.
afterEach(() => service.close());

/**
 * With `manual`, the answer to a redeemed secret stays readable; if `fetch` followed the redirect,
 * its `location` and cookie would be lost.
 */
const ask = (path: string, init: RequestInit = {}) => fetch(service.url + path, { redirect: 'manual', ...init });
const json = async (path: string, init?: RequestInit): Promise<unknown> => (await ask(path, init)).json();

test('the service lists the streamer’s platforms without stream keys, and answers each key to a request of its own', async () => {
  const key = { serverUrl: 'rtmp://127.0.0.1/live', streamKey: 'secret' };
  // The space in the first id has to be sent as `%20`, which tests that parts of a path are
  // decoded. The second platform has no key, hence the 404 below.
  service.state.destinations = [{ id: 'a b', platform: 'twitch', key }, { id: 2 }];
  expect(await json('/api/streaming/destinations')).toEqual({
    destinations: [{ id: 'a b', platform: 'twitch' }, { id: 2 }],
  });
  expect(await json('/api/streaming/destinations/a%20b/key')).toEqual(key);
  expect((await ask('/api/streaming/destinations/2/key')).status).toBe(404);
});

test('the service offers no relay server that the request excludes', async () => {
  service.state.relayServers = [{ hostname: 'one' }, { hostname: 'two' }];
  expect(await json('/api/streaming/relay/region')).toEqual({ hostname: 'one' });
  expect(await json('/api/streaming/relay/region?exclude=one')).toEqual({ hostname: 'two' });
  expect((await ask('/api/streaming/relay/region?exclude=one,two')).status).toBe(404);
});

test('after the streamer has signed in in a browser, the app can fetch the account’s cookie once', async () => {
  service.state.signInRequired = true;
  expect((await ask('/api/account/')).status).toBe(401);

  const { token } = (await json('/api/desktop-auth/start', { method: 'POST' })) as { token: string };
  const poll = `/api/desktop-auth/poll?token=${token}`;
  expect((await ask(poll)).status).toBe(202);
  // `dc` carries the token, which links the browser's sign-in to the waiting claim. Until then the
  // poll gets 202.
  await ask(`/auth/login/twitch?dc=${token}`);
  const { redeemSecret } = (await json(poll)) as { redeemSecret: string };

  const redeem = `/api/desktop-auth/redeem?secret=${redeemSecret}`;
  const redeemed = await ask(redeem);
  expect(redeemed.headers.get('location')).toBe('/app');
  // Keeps only the cookie's name and value; the attributes after the first semicolon don't belong
  // in a request's `Cookie` header.
  const [cookie = ''] = redeemed.headers.getSetCookie()[0]?.split(';') ?? [];
  expect((await ask('/api/account/', { headers: { cookie: `other=1; ${cookie}` } })).status).toBe(200);
  expect((await ask(redeem)).status).toBe(410);
  expect((await ask(poll)).status).toBe(410);
});

test('the app gets the account with which the browser has signed in, and the answers for that account', async () => {
  // The added account shares `claims` with the first one, so a claim that was started without a
  // cookie can be completed with this account's cookie.
  const other = service.addAccount('other');
  other.relayStatus = { enabled: false };
  const { token } = (await json('/api/desktop-auth/start', { method: 'POST' })) as { token: string };
  await ask(`/auth/login/twitch?dc=${token}`, { headers: { cookie: other.cookie } });
  const { redeemSecret } = (await json(`/api/desktop-auth/poll?token=${token}`)) as { redeemSecret: string };
  const redeemed = await ask(`/api/desktop-auth/redeem?secret=${redeemSecret}`);
  const [cookie = ''] = redeemed.headers.getSetCookie()[0]?.split(';') ?? [];
  expect(await json('/api/account/', { headers: { cookie } })).toEqual({ id: 'other' });
  expect(await json('/api/streaming/relay/status', { headers: { cookie } })).toEqual({ enabled: false });
  expect(await json('/api/streaming/relay/status')).toEqual({ enabled: true });
});

test('the stand-in for the service keeps the requests that it gets, and can fail or stay silent', async () => {
  await ask('/api/streaming/relay/desktop-state', { method: 'POST', body: '{"studioState":"warm"}' });
  expect(service.requests).toMatchObject([
    { method: 'POST', path: '/api/streaming/relay/desktop-state', body: { studioState: 'warm' } },
  ]);

  // An entry for a path takes precedence over `*`, so `/api/account/` stays silent while the
  // relay's status fails with 503.
  service.troubles.set('*', { status: 503 }).set('/api/account/', { isSilent: true });
  expect((await ask('/api/streaming/relay/status')).status).toBe(503);
  await expect(ask('/api/account/', { signal: AbortSignal.timeout(50) })).rejects.toThrow('timeout');

  // Replaces the whole entry, which ends the silence. The entry isn't merged with `*`, so the
  // answer after the delay is 200, not 503.
  service.troubles.set('/api/account/', { delayMs: 60 });
  const start = performance.now();
  expect((await ask('/api/account/')).status).toBe(200);
  expect(performance.now() - start).toBeGreaterThan(50);
});
