/**
 * Tells the app's own publishes from those of other programs on this PC, by a secret word in the address. Each path has
 * a different word, because other programs can read the command lines of the app's ffmpegs.
 */
import { createHmac, randomBytes } from 'node:crypto';

const VARIABLE = 'VESK_PUBLISH_SECRET';

const secret = process.env[VARIABLE] ?? randomBytes(32).toString('hex');
delete process.env[VARIABLE]; // every ffmpeg inherits the environment, and none may know the words of all paths

/**
 * Hands the secret of the main process to the media process. Even after a restart, the media process must recognise the
 * word in the address to which the app's OBS publishes.
 */
export const ownPublisherEnv: Readonly<Record<string, string>> = { [VARIABLE]: secret };

/**
 * Adds the secret word to the address or path of a stream on the app's own server, for a publisher that belongs to the
 * app.
 */
export function forOwnPublisher(url: string): string {
  return url + queryFor(url.replace(/^\w+:\/\/[^/]*/, ''));
}

export function isOwnPublisher(path: string, streamName: unknown): boolean {
  return typeof streamName === 'string' && streamName.endsWith(queryFor(path));
}

const queryFor = (path: string) => `?published-by=${createHmac('sha256', secret).update(path).digest('hex')}`;
