/** Downloads a picture or clip that the streamer has chosen for their card. Its size and its time are limited. */
import { createWriteStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { rejectWithCause } from '#shared/error-text.ts';

export const MAX_DOWNLOAD_BYTES = 64 * 1024 * 1024;
/** How long a download may go on without receiving any data. */
export const DOWNLOAD_TIMEOUT_MS = 20_000;
/** Without this limit, a server could block the card for ever by sending a byte now and then. */
const MAX_TOTAL_MS = 120_000;

export interface DownloadLimits {
  readonly maxBytes?: number;
  readonly timeoutMs?: number;
}

export type Download = (url: string, destPath: string, limits?: DownloadLimits) => Promise<string>;

export const downloadTo: Download = async (url, destPath, limits = {}) => {
  const { maxBytes = MAX_DOWNLOAD_BYTES, timeoutMs = DOWNLOAD_TIMEOUT_MS } = limits;
  const connection = new AbortController();
  const { signal } = connection;
  const silence = setTimeout(() => connection.abort(), timeoutMs);
  const limit = setTimeout(() => connection.abort(), MAX_TOTAL_MS);
  try {
    const response = await fetch(url, { signal });
    if (response.status !== 200) throw new Error(`http ${response.status}`);
    const length = Number(response.headers.get('content-length'));
    if (length > maxBytes) throw new Error(`too large (${length} bytes)`);
    const received = async function* (chunks: AsyncIterable<Uint8Array> | []) {
      let bytes = 0;
      for await (const chunk of chunks) {
        silence.refresh();
        bytes += chunk.length;
        if (bytes > maxBytes) throw new Error('too large');
        yield chunk;
      }
    };
    await pipeline(received(response.body ?? []), createWriteStream(destPath), { signal });
    return destPath;
  } catch (error) {
    if (signal.aborted) throw new Error('timeout', { cause: error });
    return rejectWithCause(error);
  } finally {
    clearTimeout(silence);
    clearTimeout(limit);
    connection.abort(); // The server may still be sending what the app doesn't want.
  }
};
