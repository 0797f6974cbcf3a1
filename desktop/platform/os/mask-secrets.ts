/** Takes stream keys out of text before it is kept, shown or logged. */

const MASK = '***';

const STREAM_ADDRESS = /\b((?:rtmp[a-z]*|rtsps?|srt|rist):\/\/)([^\s'"/?#]*)(\/[^\s'"/?#]*)?([^\s'"]*)/gi;
const LOOPBACK = /^(?:127\.0\.0\.1|localhost|\[::1\])(?::\d+)?$/i;
/** Streams of our own ingest. Their names are the same on every PC. */
const OWN_STREAM = /^\/(?:live\/rerududi:?$|(?:irl|mixed|preview|portrait|delayed)(?:\/|$))/;

/** From this length on a secret is searched inside of words too. A shorter one would hit ordinary words and figures. */
const DISTINCTIVE_LENGTH = 8;

/**
 * Masks the given secrets, plain or percent-encoded, and in every address of a stream the login and all that follows
 * the application's name; of those of our own ingest only the query, which may let others publish there.
 */
export function maskSecrets(text: string, secrets: readonly string[] = []): string {
  const patterns = secrets.flatMap(patternsOf);
  const known = patterns.length > 0 ? text.replace(new RegExp(patterns.join('|'), 'gi'), MASK) : text;
  return known.replace(STREAM_ADDRESS, maskAddress);
}

/** The address that OBS streams to, to be shown. With WHIP any part of its path may be the key. */
export function maskServer(address: string): string {
  return maskSecrets(address).replace(/^(https?:\/\/)(?:[^/?#]*@)?([^/?#]*)[/?#].+/i, `$1$2/${MASK}`);
}

function maskAddress(address: string, scheme: string, host: string, app = '', rest: string): string {
  if (LOOPBACK.test(host) && OWN_STREAM.test(app + rest)) return address.replace(/\?.*?(?=:?$)/, '');
  const key = rest.replace(/^\/|:$/g, '');
  const colon = rest.endsWith(':') ? ':' : '';
  return scheme + host.replace(/^.*@/, `${MASK}@`) + app + (key ? `/${MASK}${colon}` : rest);
}

/** Servers repeat a key without its query, or only a part of it, in their refusals. */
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
