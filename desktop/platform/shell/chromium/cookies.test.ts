/*
 * Checks both directions of the cookie conversion on fixed texts, without a browser or a server.
 * The table sends one stored cookie at a time through `cookieHeader` and expects either the whole
 * header or an empty text. The last test gives `readSetCookie` a fixed time, so the expiry it
 * computes can be compared exactly.
 */
import { expect, test } from 'vitest';
import { cookieHeader, readSetCookie } from './cookies.ts';

test.each([
  ['the cookie of a host goes to this host', { domain: 'vesk.stream' }, 'https://vesk.stream/app', true],
  ['the cookie of a host goes to no subdomain', { domain: 'vesk.stream' }, 'https://id.vesk.stream/', false],
  ['the cookie of a domain goes to its subdomains', { domain: '.vesk.stream' }, 'https://id.vesk.stream/', true],
  ['the cookie of a domain goes to the domain itself', { domain: '.vesk.stream' }, 'https://vesk.stream/', true],
  ['the cookie of a domain goes to no similar domain', { domain: '.vesk.stream' }, 'https://notvesk.stream/', false],
  ['the cookie of a path goes to pages below this path', { path: '/app' }, 'https://vesk.stream/app/x', true],
  ['the cookie of a path goes to no path that begins alike', { path: '/app' }, 'https://vesk.stream/apple', false],
  ['a secure cookie needs an encrypted connection', { secure: true }, 'http://vesk.stream/', false],
  ['a secure cookie reaches this PC unencrypted', { secure: true, domain: '127.0.0.1' }, 'http://127.0.0.1/', true],
])('%s', (_what, cookie, url, isSent) => {
  // Each row overrides only the fields it is about; the rest come from this cookie, which fits
  // every path of its host.
  const stored = { name: 'sid', value: 'abc', domain: 'vesk.stream', path: '/', secure: false, ...cookie };
  expect(cookieHeader([stored], url)).toBe(isSent ? 'sid=abc' : '');
});

test('reads the cookies that a server sets', () => {
  const url = 'https://vesk.stream/';
  const line =
    'sid=a=b; Domain=vesk.stream; path=/app; Secure; HttpOnly; SameSite=lax; Max-Age=60; Expires=Thu, 01 Jan 1970';
  // `Max-Age` wins over the `Expires` in the past: 5000 ms are 5 s, plus 60 s gives 65.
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
  // Attributes that the server leaves out must not turn up with empty values.
  expect(readSetCookie('seen=1', url, 5000)).toEqual({ url, name: 'seen', value: '1', secure: false, httpOnly: false });
});
