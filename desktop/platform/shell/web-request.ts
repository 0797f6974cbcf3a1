/** Gives up if the server sends nothing for too long, or sends too much. */
import type { WebRequest, WebResponse } from './shell.ts';

/** Counted after unpacking: a few compressed kilobytes can unpack to gigabytes, which would freeze the app. */
const MAX_BYTES = 32 * 1024 * 1024;

/** The server itself is in trouble, so the status says nothing about the requested page. */
export const isInTrouble = (status: number): boolean => status >= 500 || status === 408 || status === 429;

type Fetch = (url: string, init: RequestInit) => Promise<Response>;

export async function requestText(
  fetch: Fetch,
  url: string,
  { method, headers, body, idleLimitMs }: WebRequest,
): Promise<WebResponse> {
  const controller = new AbortController();
  const giveUp = () => controller.abort(new Error(`no answer for ${idleLimitMs} ms`));
  const limit = idleLimitMs === undefined ? undefined : setTimeout(giveUp, idleLimitMs);
  try {
    const { signal } = controller;
    const response = await fetch(url, { method, headers: { ...headers }, signal, ...(body !== undefined && { body }) });
    const decoder = new TextDecoder();
    let text = '';
    let bytes = 0;
    const chunks: AsyncIterable<Uint8Array> | [] = response.body ?? [];
    for await (const chunk of chunks) {
      limit?.refresh();
      bytes += chunk.length;
      if (bytes > MAX_BYTES) throw new Error('the answer is too large');
      text += decoder.decode(chunk, { stream: true });
    }
    return { status: response.status, body: text + decoder.decode() };
  } catch (error) {
    controller.signal.throwIfAborted(); // Electron's own error doesn't say why the request was aborted.
    throw error;
  } finally {
    clearTimeout(limit);
  }
}
