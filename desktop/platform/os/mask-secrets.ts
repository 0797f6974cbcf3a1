/** Masks stream keys in text that is kept, shown or logged. */

const MASK = '***';

const STREAM_ADDRESS = /\b((?:rtmp[a-z]*|rtsps?|srt|rist):\/\/)([^\s'"/?#]*)(\/[^\s'"/?#]*)?([^\s'"]*)/gi;
const LOOPBACK = /^(?:127\.0\.0\.1|localhost|\[::1\])(?::\d+)?$/i;
/** The paths of streams that never leave this PC. They are the same on every PC, so they hold no secret. */
const OWN_STREAM = /^\/(?:live\/rerududi:?$|(?:irl|mixed|preview|portrait|delayed)(?:\/|$))/;

/** Shorter secrets are masked only as whole words, because they could be part of an ordinary word. */
const DISTINCTIVE_LENGTH = 8;

/**
 * Also masks the login and the key in every stream address. The addresses of the app's own streams lose only the part
 * after the question mark, which can hold a password.
 */
export function maskSecrets(text: string, secrets: readonly string[] = []): string {
  const patterns = secrets.flatMap(patternsOf);
  const known = patterns.length > 0 ? text.replace(new RegExp(patterns.join('|'), 'gi'), MASK) : text;
  return known.replace(STREAM_ADDRESS, maskAddress);
}

/**
 * In a web address, any part after the host may be the stream key. A long text that is no address may be the key
 * itself, entered in the wrong field.
 */
export function maskServer(address: string, secrets: readonly string[] = []): string {
  if (!address.includes('://') && address.length >= DISTINCTIVE_LENGTH) return MASK;
  return maskSecrets(address, secrets).replace(/^(https?:\/\/)(?:[^/?#]*@)?([^/?#]*)[/?#].+/i, `$1$2/${MASK}`);
}

function maskAddress(address: string, scheme: string, host: string, app = '', rest: string): string {
  if (LOOPBACK.test(host) && OWN_STREAM.test(app + rest)) return address.replace(/\?.*?(?=:?$)/, '');
  const key = rest.replace(/^\/|:$/g, '');
  const colon = rest.endsWith(':') ? ':' : '';
  return scheme + host.replace(/^.*@/, `${MASK}@`) + app + (key ? `/${MASK}${colon}` : rest);
}

/** Also finds long parts of the secret, because a server that refuses a stream often repeats only a part of the key. */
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
