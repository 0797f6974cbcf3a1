/** Converts cookies between Chromium's format and HTTP headers. */
import type { Protocol } from 'devtools-protocol';

type StoredCookie = Pick<Protocol.Network.Cookie, 'name' | 'value' | 'domain' | 'path' | 'secure'>;

/** An empty text if no cookie belongs to the address. */
export function cookieHeader(cookies: readonly StoredCookie[], url: string): string {
  // The cookies keep the order in which they were passed in. The address must be absolute, or `new
  // URL` throws.
  return cookies
    .filter((cookie) => appliesTo(cookie, new URL(url)))
    .map(({ name, value }) => `${name}=${value}`)
    .join('; ');
}

function appliesTo({ domain, path, secure }: StoredCookie, { protocol, hostname, pathname }: URL): boolean {
  // A leading dot marks a cookie that subdomains get, too. The dot put before the host name lets
  // `.vesk.stream` match `vesk.stream` itself, but not `notvesk.stream`.
  const isHost = domain.startsWith('.') ? `.${hostname}`.endsWith(domain) : hostname === domain;
  // Both sides of the comparison end with a slash, so `/app` matches `/app` and `/app/x`, but not
  // `/apple`.
  const folder = path.endsWith('/') ? path : `${path}/`;
  const isSafe = protocol === 'https:' || ['127.0.0.1', 'localhost'].includes(hostname);
  return isHost && `${pathname}/`.startsWith(folder) && (isSafe || !secure);
}

/** `line` is a `set-cookie` header of a response from `url`. */
export function readSetCookie(line: string, url: string, now: number): Protocol.Network.CookieParam {
  const [pair = '', ...attributes] = line.split(';').map((part) => splitOnce(part));
  // Attribute names count in any case, and the last of several equal ones wins.
  const found = new Map(attributes.map(([name, value]) => [name.toLowerCase(), value]));
  const domain = found.get('domain');
  const path = found.get('path');
  const sameSite = (['Strict', 'Lax', 'None'] as const).find(
    (word) => word.toLowerCase() === found.get('samesite')?.toLowerCase(),
  );
  const maxAge = found.get('max-age');
  // Counts in seconds, while `now` is in milliseconds. Without either attribute, or with an
  // unreadable one, the result is NaN, and `expires` is left out below.
  const expires = maxAge === undefined ? Date.parse(found.get('expires') ?? '') / 1000 : now / 1000 + Number(maxAge);
  return {
    name: pair[0],
    value: pair[1],
    url,
    secure: found.has('secure'),
    httpOnly: found.has('httponly'),
    ...(domain && { domain }),
    ...(path && { path }),
    ...(sameSite && { sameSite }),
    ...(Number.isFinite(expires) && { expires }),
  };
}

/**
 * Splits at the first `=` only: `sid=a=b` gives `sid` and `a=b`, and `Secure` gives an empty
 * value.
 */
function splitOnce(part: string): [name: string, value: string] {
  const [name = '', ...rest] = part.split('=');
  return [name.trim(), rest.join('=').trim()];
}
