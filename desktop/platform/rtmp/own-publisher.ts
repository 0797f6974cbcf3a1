/**
 * Tells what the app publishes on its own server from what others do: every program on the PC reaches that server. Each
 * path has a word of its own, because others can read those on the command lines of the ffmpegs.
 */
import { createHmac, randomBytes } from 'node:crypto';

const VARIABLE = 'VESK_PUBLISH_SECRET';

const secret = process.env[VARIABLE] ?? randomBytes(32).toString('hex');
delete process.env[VARIABLE]; // no ffmpeg is to know the words of all paths

/**
 * The environment for a process that shares this one's words. An OBS goes on publishing with its word when the media
 * process has died and another one takes its place.
 */
export const ownPublisherEnv: Readonly<Record<string, string>> = { [VARIABLE]: secret };

/** The address or path of a stream on the app's own server, for a publisher that belongs to the app. */
export function forOwnPublisher(url: string): string {
  return url + queryFor(url.replace(/^\w+:\/\/[^/]*/, ''));
}

export function isOwnPublisher(path: string, streamName: unknown): boolean {
  return typeof streamName === 'string' && streamName.endsWith(queryFor(path));
}

const queryFor = (path: string) => `?published-by=${createHmac('sha256', secret).update(path).digest('hex')}`;
