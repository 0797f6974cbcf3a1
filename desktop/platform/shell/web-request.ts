/** One request over anything that works like `fetch`, given up when the other side falls silent. */
import type { WebRequest, WebResponse } from './shell.ts';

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
    for await (const chunk of response.body ?? []) {
      limit?.refresh();
      text += decoder.decode(chunk as Uint8Array, { stream: true });
    }
    return { status: response.status, body: text + decoder.decode() };
  } finally {
    clearTimeout(limit);
  }
}
