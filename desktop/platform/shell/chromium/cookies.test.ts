import { expect, test } from 'vitest';
import { cookieHeader, readSetCookie } from './cookies.ts';

test.each([
  ['its own host', { domain: 'vesk.stream' }, 'https://vesk.stream/app', true],
  ['not a host below it', { domain: 'vesk.stream' }, 'https://id.vesk.stream/', false],
  ['every host of a domain', { domain: '.vesk.stream' }, 'https://id.vesk.stream/', true],
  ['the domain itself', { domain: '.vesk.stream' }, 'https://vesk.stream/', true],
  ['not a host that only ends alike', { domain: '.vesk.stream' }, 'https://notvesk.stream/', false],
  ['what lies below its path', { path: '/app' }, 'https://vesk.stream/app/x', true],
  ['not a path that only begins alike', { path: '/app' }, 'https://vesk.stream/apple', false],
  ['not an open connection when secure', { secure: true }, 'http://vesk.stream/', false],
  ['this PC, open or not', { secure: true, domain: '127.0.0.1' }, 'http://127.0.0.1/', true],
])('a cookie goes to %s', (_what, cookie, url, isSent) => {
  const stored = { name: 'sid', value: 'abc', domain: 'vesk.stream', path: '/', secure: false, ...cookie };
  expect(cookieHeader([stored], url)).toBe(isSent ? 'sid=abc' : '');
});

test('reads what a server sets', () => {
  const url = 'https://vesk.stream/';
  const line =
    'sid=a=b; Domain=vesk.stream; path=/app; Secure; HttpOnly; SameSite=lax; Max-Age=60; Expires=Thu, 01 Jan 1970';
  expect(readSetCookie(line, url, 5000)).toEqual({
    url,
    name: 'sid',
    value: 'a=b',
    domain: 'vesk.stream',
    path: '/app',
    secure: true,
    httpOnly: true,
    sameSite: 'Lax',
    expires: 65,
  });
  expect(readSetCookie('seen=1', url, 5000)).toEqual({ url, name: 'seen', value: '1', secure: false, httpOnly: false });
});
