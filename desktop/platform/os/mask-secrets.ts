/** Masks stream keys in text before the text is kept, shown or logged. */

const MASK = '***';

const STREAM_ADDRESS = /\b((?:rtmp[a-z]*|rtsps?|srt|rist):\/\/)([^\s'"/?#]*)(\/[^\s'"/?#]*)?([^\s'"]*)/gi;
const LOOPBACK = /^(?:127\.0\.0\.1|localhost|\[::1\])(?::\d+)?$/i;
/** Paths of the app's own streams on this PC. They hold no secret, because they are the same on every PC. */
const OWN_STREAM = /^\/(?:live\/rerududi:?$|(?:irl|mixed|preview|portrait|delayed)(?:\/|$))/;

/**
 * Secrets of at least this length are masked inside words too. A shorter secret would match ordinary words and figures.
 */
const DISTINCTIVE_LENGTH = 8;

/**
 * Masks the given secrets, and the login and the key in every stream address. An address of the app's own ingest loses
 * only its query: the query can hold the secret word that lets a program publish there.
 */
export function maskSecrets(text: string, secrets: readonly string[] = []): string {
  const patterns = secrets.flatMap(patternsOf);
  const known = patterns.length > 0 ? text.replace(new RegExp(patterns.join('|'), 'gi'), MASK) : text;
  return known.replace(STREAM_ADDRESS, maskAddress);
}

/** Masks the address to which OBS streams, so that it can be shown. Any part of a web address (WHIP) may be the key. */
export function maskServer(address: string): string {
  return maskSecrets(address).replace(/^(https?:\/\/)(?:[^/?#]*@)?([^/?#]*)[/?#].+/i, `$1$2/${MASK}`);
}

function maskAddress(address: string, scheme: string, host: string, app = '', rest: string): string {
  if (LOOPBACK.test(host) && OWN_STREAM.test(app + rest)) return address.replace(/\?.*?(?=:?$)/, '');
  const key = rest.replace(/^\/|:$/g, '');
  const colon = rest.endsWith(':') ? ':' : '';
  return scheme + host.replace(/^.*@/, `${MASK}@`) + app + (key ? `/${MASK}${colon}` : rest);
}

/** Covers a secret and its longer parts, because servers that refuse a stream often repeat only a part of the key. */
function patternsOf(secret: string): string[] {
  const parts = secret.split(/[/?&=]/).filter((part) => part.length >= DISTINCTIVE_LENGTH);
  if (secret.length >= DISTINCTIVE_LENGTH) return [secret, ...parts].map(anyEncoding);
  return secret ? [`(?<![^\\s'"/])${anyEncoding(secret)}(?![^\\s'"/:,])`] : [];
}

function anyEncoding(secret: string): string {
  return secret.replace(/[^a-z0-9]/giu, (character) => {
    const encoded = Buffer.from(character).toString('hex').replace(/../g, '%$&');
    return `(?:${character.replace(/[\\^$.*+?()[\]{}|/]/, '\\$&')}|${encoded})`;
  });
}
