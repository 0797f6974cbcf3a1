/**
 * Recognises streams that the app itself sends to its own server, by a secret word in the address. Each address has
 * another word, because all software on this PC can see the addresses that the app's ffmpegs get.
 */
import { createHmac, randomBytes } from 'node:crypto';

const VARIABLE = 'VESK_PUBLISH_SECRET';

/** An ffmpeg that a crashed process has left behind doesn't know the secret of the new process. */
const secret = randomBytes(32).toString('hex');
/** The media process recognises the studio's stream by this secret. Undefined in the main process. */
const parentSecret = process.env[VARIABLE];
// Every ffmpeg inherits the environment variables, and must not know the secret.
delete process.env[VARIABLE];

/** The environment variables with which the main process starts the media process. */
export const ownPublisherEnv: Readonly<Record<string, string>> = { [VARIABLE]: secret };

/** The server takes streams at the new address for the app's own, so only programs started by the app may get it. */
export function forOwnPublisher(url: string): string {
  return url + queryFor(url.replace(/^\w+:\/\/[^/]*/, ''), secret);
}

export function isOwnPublisher(path: string, streamName: unknown): boolean {
  if (typeof streamName !== 'string') return false;
  const isFrom = (known: string | undefined) => known !== undefined && streamName.endsWith(queryFor(path, known));
  return isFrom(secret) || isFrom(parentSecret);
}

const queryFor = (path: string, key: string) => `?published-by=${createHmac('sha256', key).update(path).digest('hex')}`;
