/** One request to the stand-in service, as its handlers and the tests see it. */
import type { IncomingMessage } from 'node:http';

export interface ServiceRequest {
  readonly method: string;
  readonly path: string;
  readonly query: URLSearchParams;
  readonly headers: IncomingMessage['headers'];
  /** The parsed JSON body; undefined if the body was no JSON. */
  readonly body: unknown;
  /** Milliseconds since the epoch. */
  readonly at: number;
}

/** A request with the parts of its path that the route names. */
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
