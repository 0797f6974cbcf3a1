/**
 * Tells what this process and its ffmpegs publish on its own server from what others do: every program on the PC reaches
 * that server. Each path has a word of its own, because others can read those on the command lines of the ffmpegs.
 */
import { createHmac, randomBytes } from 'node:crypto';

const secret = randomBytes(32);

/** The address or path of a stream on this process's own server, for a publisher that belongs to the program. */
export function forOwnPublisher(url: string): string {
  return url + queryFor(url.replace(/^\w+:\/\/[^/]*/, ''));
}

export function isOwnPublisher(path: string, streamName: unknown): boolean {
  return typeof streamName === 'string' && streamName.endsWith(queryFor(path));
}

const queryFor = (path: string) => `?published-by=${createHmac('sha256', secret).update(path).digest('hex')}`;
