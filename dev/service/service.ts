/** Stands in for the service, with data that tests can set. Like the real one, it can be slow, fail or stay silent. */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';
import { readRequest, type ServiceRequest } from './request.ts';
import { findRoute, newState, type ServiceState } from './routes.ts';
import { hasCookieOf, isSignedIn } from './sign-in.ts';

export interface Trouble {
  readonly delayMs?: number;
  /** The HTTP status of an error, which the service answers in place of the wanted data. */
  readonly status?: number;
  /** The service accepts the request, but never answers. */
  readonly isSilent?: boolean;
}

export interface Service {
  readonly port: number;
  /** Without a slash at the end. */
  readonly url: string;
  /** The data of the first account, for all requests without the cookie of another account. */
  readonly state: ServiceState;
  /** Requests with the cookie of the new account read and change the returned data. */
  readonly addAccount: (id: string) => ServiceState;
  /** The latest requests, oldest first, including those that the service refused. */
  readonly requests: readonly ServiceRequest[];
  /** By the path of the request. "*" stands for all paths without an entry of their own. */
  readonly troubles: Map<string, Trouble>;
  close(): Promise<void>;
}

const KEPT_REQUESTS = 10_000;

const refuse = (status: number, error: string) => Response.json({ error }, { status });

async function send(answer: Response, response: ServerResponse): Promise<void> {
  response.writeHead(answer.status, Object.fromEntries(answer.headers));
  response.end(Buffer.from(await answer.arrayBuffer()));
}

export async function startService(port = 0): Promise<Service> {
  const state = newState();
  const others: ServiceState[] = [];
  const requests: ServiceRequest[] = [];
  const troubles = new Map<string, Trouble>();

  const answer = (request: ServiceRequest): Response => {
    const route = findRoute(request);
    if (!route) return refuse(404, 'not_found');
    const account = others.find((other) => hasCookieOf(other, request)) ?? state;
    if (route.needsSignIn && !isSignedIn(account, request)) return refuse(401, 'not_signed_in');
    return route.answer(account);
  };

  const serve = async (message: IncomingMessage, response: ServerResponse) => {
    const request = await readRequest(message);
    requests.push(request);
    if (requests.length > KEPT_REQUESTS) requests.shift();
    const { delayMs = 0, status, isSilent } = troubles.get(request.path) ?? troubles.get('*') ?? {};
    if (isSilent) return;
    if (delayMs > 0) await sleep(delayMs);
    await send(status ? refuse(status, 'in_trouble') : answer(request), response);
  };

  const server = createServer((message, response) => {
    serve(message, response).catch((error: unknown) => {
      console.error(`[service] ${message.method} ${message.url}:`, error);
      response.destroy();
    });
  });
  await once(server.listen(port, '127.0.0.1'), 'listening');
  const address = server.address();
  const boundPort = typeof address === 'object' && address ? address.port : port;

  return {
    port: boundPort,
    url: `http://localhost:${boundPort}`,
    state,
    addAccount(id) {
      const added = { ...newState(), account: { id }, claims: state.claims };
      others.push(added);
      return added;
    },
    requests,
    troubles,
    async close() {
      const closed = once(server, 'close');
      server.close();
      server.closeAllConnections();
      await closed;
    },
  };
}
