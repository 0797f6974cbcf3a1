/** The API of the League of Legends client on this PC. It gets the password only after its certificate is accepted. */
import { Agent, request } from 'node:https';
import { createRequire } from 'node:module';
import { connect, type ConnectionOptions, type TLSSocket } from 'node:tls';
import type { WebSocket } from 'ws';
import { parseJson } from '#shared/outside-data.ts';

export const LOOPBACK = '127.0.0.1';
const GAMEFLOW_PATH = '/lol-gameflow/v1/gameflow-phase';
const MAX_PRIME_BYTES = 4096;
const PRIME_TIMEOUT_MS = 4000;

const LCU_AUTH_USER = 'riot';

export interface LocalApi {
  readonly port: number;
  readonly password: string;
  /** The root certificate that must have signed the client's certificate. If it is empty, signatures aren't checked. */
  readonly caPem: string;
  /** Called before anything is sent. An error ends the connection. */
  readonly refuse: (connection: TLSSocket) => Error | undefined;
}

export class LocalApiAgent extends Agent {
  readonly #api: LocalApi;

  constructor(api: LocalApi) {
    super({ keepAlive: false, maxSockets: 1 });
    this.#api = api;
  }

  override createConnection(): TLSSocket {
    const { port, caPem, refuse } = this.#api;
    // The client's certificate names no address, so only its signature can be checked.
    const trust: ConnectionOptions = caPem
      ? { ca: caPem, checkServerIdentity: () => undefined }
      : { rejectUnauthorized: false };
    const connection = connect({ host: LOOPBACK, port, ...trust });
    // This comes before the request with the password is sent.
    connection.once('secureConnect', () => {
      const refusal = refuse(connection);
      if (refusal) connection.destroy(refusal);
    });
    return connection;
  }
}

export function authorization(password: string): string {
  return `Basic ${Buffer.from(`${LCU_AUTH_USER}:${password}`).toString('base64')}`;
}

export interface PhaseAnswer {
  readonly status: number;
  /** One character longer than allowed if the answer is too long, so that the length shows it. */
  readonly body: string;
}

export function askPhase(api: LocalApi): Promise<PhaseAnswer> {
  return new Promise((resolve, reject) => {
    const asking = request({
      host: LOOPBACK,
      port: api.port,
      path: GAMEFLOW_PATH,
      headers: { Authorization: authorization(api.password), Accept: 'application/json' },
      agent: new LocalApiAgent(api),
      timeout: PRIME_TIMEOUT_MS,
    });
    asking.once('timeout', () => asking.destroy(new Error(`no answer within ${PRIME_TIMEOUT_MS} ms`)));
    asking.once('error', reject);
    asking.once('response', (response) => {
      const status = response.statusCode ?? 0;
      let body = '';
      response.setEncoding('utf8').once('error', reject);
      response.once('end', () => resolve({ status, body }));
      response.on('data', (text: string) => {
        body = (body + text).slice(0, MAX_PRIME_BYTES + 1);
        if (body.length <= MAX_PRIME_BYTES) return;
        resolve({ status, body });
        response.destroy();
      });
    });
    asking.end();
  });
}

export function phaseIn({ status, body }: PhaseAnswer): { readonly phase: string } | { readonly problem: string } {
  if (body.length > MAX_PRIME_BYTES) return { problem: 'a body too large to be a phase' };
  if (status !== 200) return { problem: `${status}; waiting for the next transition instead` };
  const phase = parseJson(body);
  if (typeof phase === 'string') return { phase };
  return { problem: phase === undefined ? 'something that is not json' : 'no phase' };
}

/** Undefined in a build without the package `ws`, which then can't follow League of Legends. */
export function resolveWs(): typeof WebSocket | undefined {
  try {
    const ws: { readonly WebSocket: typeof WebSocket } = createRequire(import.meta.url)('ws');
    return ws.WebSocket;
  } catch {
    return undefined;
  }
}
