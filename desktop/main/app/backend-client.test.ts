import { expect, test } from 'vitest';
import type { WebRequest } from '#platform/shell/shell.ts';
import { createApiFetch } from './backend-client.ts';

test.each<[number, string, boolean, unknown]>([
  [204, '', true, null],
  [200, 'true', true, true],
  [502, '<html>Bad gateway</html>', false, null],
  [401, '{"error":"sign in"}', false, { error: 'sign in' }],
])('an answer with the status %i and the body "%s" becomes a result', async (status, body, ok, data) => {
  const apiFetch = createApiFetch('http://service', () => Promise.resolve({ status, body }));
  expect(await apiFetch('/api')).toEqual({ ok, status, data });
});

test('a connection that fails gives status 0 and the error message', async () => {
  const apiFetch = createApiFetch('http://service', () => Promise.reject(new Error('connection reset')));
  expect(await apiFetch('/api')).toEqual({ ok: false, status: 0, data: { error: 'connection reset' } });
});

test('sends a body only if it is given, even if it is null, and joins address and path with a single slash', async () => {
  const sent: [string, WebRequest][] = [];
  const apiFetch = createApiFetch('http://service/', (url, request) => {
    sent.push([url, request]);
    return Promise.resolve({ status: 200, body: '' });
  });
  await apiFetch('/get');
  await apiFetch('/post', { method: 'POST', body: null });
  const [get, post] = sent;
  expect(get).toMatchObject(['http://service/get', { method: 'GET', headers: { Accept: 'application/json' } }]);
  expect(get?.[1].headers).not.toHaveProperty('Content-Type');
  expect(get?.[1]).not.toHaveProperty('body');
  expect(post?.[1]).toMatchObject({ method: 'POST', body: 'null', headers: { 'Content-Type': 'application/json' } });
});
