/**
 * Recognises streams that the app itself sends to its own server, by a secret word in the address. Each address has a
 * different word, because other programs on this PC can see the addresses that the app's ffmpegs get.
 */
import { createHmac, randomBytes } from 'node:crypto';

const VARIABLE = 'VESK_PUBLISH_SECRET';

const secret = process.env[VARIABLE] ?? randomBytes(32).toString('hex');
// Removes the secret from the environment variables, because every ffmpeg inherits these variables and must not know
// the secret.
delete process.env[VARIABLE];

/**
 * Passes the secret from the main process to the media process. Even after a restart, the media process must recognise
 * the studio, whose address contains a word made from this secret.
 */
export const ownPublisherEnv: Readonly<Record<string, string>> = { [VARIABLE]: secret };

/**
 * Adds the secret word to an address on the app's own server. Only programs that belong to the app may get the result.
 */
export function forOwnPublisher(url: string): string {
  return url + queryFor(url.replace(/^\w+:\/\/[^/]*/, ''));
}

export function isOwnPublisher(path: string, streamName: unknown): boolean {
  return typeof streamName === 'string' && streamName.endsWith(queryFor(path));
}

const queryFor = (path: string) => `?published-by=${createHmac('sha256', secret).update(path).digest('hex')}`;
