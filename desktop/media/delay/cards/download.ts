/** Downloads a picture or clip that the streamer has chosen for their card. Its size and its time are limited. */
import { createWriteStream } from 'node:fs';
import { get as getHttp, type IncomingMessage } from 'node:http';
import { get as getHttps } from 'node:https';
import { Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';

export const MAX_DOWNLOAD_BYTES = 64 * 1024 * 1024;
/** How long a download may go on without receiving any data. */
export const DOWNLOAD_TIMEOUT_MS = 20_000;
const MAX_REDIRECTS = 5;
/** Without this limit, a server could block the card for ever by sending a byte now and then. */
const MAX_TOTAL_MS = 120_000;

export interface DownloadLimits {
  readonly maxBytes?: number;
  readonly timeoutMs?: number;
}

export type Download = (url: string, destPath: string, limits?: DownloadLimits) => Promise<string>;

export const downloadTo: Download = async (url, destPath, limits = {}) => {
  const { maxBytes = MAX_DOWNLOAD_BYTES, timeoutMs = DOWNLOAD_TIMEOUT_MS } = limits;
  const signal = AbortSignal.timeout(MAX_TOTAL_MS);
  try {
    const response = await follow(url, { timeoutMs, signal });
    const length = Number(response.headers['content-length']);
    if (length > maxBytes) {
      response.destroy();
      throw new Error(`too large (${length} bytes)`);
    }
    await pipeline(response, limitTo(maxBytes), createWriteStream(destPath), { signal });
    return destPath;
  } catch (error) {
    throw signal.aborted ? new Error('timeout', { cause: error }) : error;
  }
};

async function follow(url: string, patience: { timeoutMs: number; signal: AbortSignal }): Promise<IncomingMessage> {
  let address = url;
  for (let hop = 0; hop <= MAX_REDIRECTS; hop++) {
    const response = await request(address, patience);
    const { statusCode = 0, headers } = response;
    if (statusCode === 200) return response;
    response.destroy();
    if (statusCode < 300 || statusCode > 399 || !headers.location) throw new Error(`http ${statusCode}`);
    address = new URL(headers.location, address).href;
  }
  throw new Error('too many redirects');
}

function request(
  url: string,
  { timeoutMs, signal }: { timeoutMs: number; signal: AbortSignal },
): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    let response: IncomingMessage | undefined;
    const get = url.startsWith('https:') ? getHttps : getHttp;
    const sent = get(url, { signal, timeout: timeoutMs }, (received) => resolve((response = received)));
    sent.on('error', reject);
    sent.on('timeout', () => (response ?? sent).destroy(new Error('timeout')));
  });
}

function limitTo(maxBytes: number): Transform {
  let bytes = 0;
  return new Transform({
    transform(chunk: Buffer, _encoding, done) {
      bytes += chunk.length;
      if (bytes > maxBytes) done(new Error('too large'));
      else done(null, chunk);
    },
  });
}
