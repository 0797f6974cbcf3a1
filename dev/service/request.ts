/** Requests to the stand-in for the service. */
import type { IncomingMessage } from 'node:http';

export interface ServiceRequest {
  readonly method: string;
  readonly path: string;
  readonly query: URLSearchParams;
  readonly headers: IncomingMessage['headers'];
  /** The parsed JSON, or undefined if it isn't valid. */
  readonly body: unknown;
  /** In milliseconds since the epoch. */
  readonly at: number;
}

/** For the route `/scenes/:id` and the path `/scenes/7`, `parts.id` is "7". */
export interface RoutedRequest extends ServiceRequest {
  readonly parts: Readonly<Record<string, string>>;
}

async function readJson(message: IncomingMessage): Promise<unknown> {
  const chunks: Buffer[] = [];
  for await (const chunk of message) chunks.push(chunk as Buffer);
  try {
    return JSON.parse(Buffer.concat(chunks).toString());
  } catch {
    return undefined;
  }
}

export async function readRequest(message: IncomingMessage): Promise<ServiceRequest> {
  const { pathname, searchParams } = new URL(message.url ?? '/', 'http://service');
  const { method = 'GET', headers } = message;
  return { method, path: pathname, query: searchParams, headers, body: await readJson(message), at: Date.now() };
}
