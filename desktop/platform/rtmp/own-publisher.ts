/**
 * Recognises streams that the app itself sends to its own server, by a secret word in the address. Each address has a
 * different word, because all software on this PC can see the addresses that the app's ffmpegs get.
 */
import { createHmac, randomBytes } from 'node:crypto';

const VARIABLE = 'VESK_PUBLISH_SECRET';

/**
 * Each process has its own secret. If a crashed process leaves an ffmpeg behind, that ffmpeg doesn't know the secret of
 * the new process.
 */
const secret = randomBytes(32).toString('hex');
/** The secret by which the media process recognises the studio's stream. Undefined in the main process. */
const parentSecret = process.env[VARIABLE];
// Removes the secret from the environment variables, because every ffmpeg inherits these variables and must not know
// the secret.
delete process.env[VARIABLE];

/**
 * Gives the main process's secret to the media process. With the secret, the media process recognises the studio's
 * stream.
 */
export const ownPublisherEnv: Readonly<Record<string, string>> = { [VARIABLE]: secret };

/**
 * Adds a secret to an address on the app's own server. The server then accepts the stream as the app's own, so only
 * processes that the app has started may get the new address.
 */
export function forOwnPublisher(url: string): string {
  return url + queryFor(url.replace(/^\w+:\/\/[^/]*/, ''), secret);
}

export function isOwnPublisher(path: string, streamName: unknown): boolean {
  if (typeof streamName !== 'string') return false;
  const isFrom = (known: string | undefined) => known !== undefined && streamName.endsWith(queryFor(path, known));
  return isFrom(secret) || isFrom(parentSecret);
}

const queryFor = (path: string, key: string) => `?published-by=${createHmac('sha256', key).update(path).digest('hex')}`;
