/**
 * Receives the reports of CS2 and Dota 2. Web pages can send requests to the port too, so a request without the secret
 * token is refused, and its connection closed.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { Socket } from 'node:net';
import type { GsiListenerReason, GsiListenerStatus } from '#protocol/game-state.ts';
import { errorText } from '#shared/error-text.ts';
import { GSI_TOKEN_RE, MAX_TOKEN_LEN } from '#shared/game-state/cs2-cfg.ts';
import { parseGsi } from '#shared/game-state/gsi-parse.ts';
import { isBindablePort, isRecord, parseJson, recordOf } from '#shared/outside-data.ts';
import { guarded, type GameDetector, type OnReading, type StartAnswer } from '../detector.ts';

export const DEFAULT_PORT = 30_599;
const GSI_PATH = '/gsi';
export const MAX_BODY_BYTES = 262_144;
/** Counts only connections that haven't shown the secret token yet. */
export const MAX_CONNECTIONS = 64;
/** How long a connection may be silent. It must be longer than the pause between two reports of a game. */
const REAPER_MS = 45_000;

export interface GsiListenerOptions {
  readonly onReading: OnReading;
  readonly port?: number;
  readonly token: string;
  readonly reaperMs?: number;
}

type Refused = Exclude<GsiListenerReason, null>;

export type GsiListener = GameDetector<GsiListenerStatus, Promise<StartAnswer<Refused>>, Promise<void>>;

export function createGsiListener({
  onReading,
  port = DEFAULT_PORT,
  token,
  reaperMs = REAPER_MS,
}: GsiListenerOptions): GsiListener {
  const deliver = guarded('gsi', onReading);
  /** Connections over which no game has reported yet, the oldest first. */
  const strangers = new Set<Socket>();
  let server: Server | undefined;
  let binding: Promise<StartAnswer<Refused>> | undefined;
  let reason: GsiListenerReason = 'not_started';
  let lastBeatAt = 0;

  function takePost(body: Buffer, response: ServerResponse): void {
    const payload = payloadOf(body, token);
    if (!payload) return answer(response, 403);
    if (response.socket) strangers.delete(response.socket);
    lastBeatAt = Date.now();
    // The game waits for the answer, so the answer goes out before the report is read.
    answer(response, 200);
    const reading = parseGsi(payload);
    if (reading) deliver(reading);
  }

  function refuse(why: Refused, message: string): StartAnswer<Refused> {
    reason = why;
    console.log(`[gsi] ${message}`);
    return { ok: false, reason: why };
  }

  async function bind(): Promise<StartAnswer<Refused>> {
    if (!isBindablePort(port)) return refuse('bad_port', `refusing to listen: ${String(port)} is not a port`);
    if (!GSI_TOKEN_RE.test(token)) {
      return refuse('bad_token', 'refusing to listen: the token could not survive the cfg writer');
    }
    const opened = createServer((request, response) => readBody(request, response, takePost));
    server = opened;
    opened.on('connection', (connection: Socket) => {
      strangers.add(connection);
      connection.once('close', () => strangers.delete(connection));
      // Closes the oldest connection, not the new one: otherwise a web page could shut out the game.
      const [oldest] = strangers;
      if (strangers.size > MAX_CONNECTIONS) oldest?.destroy();
    });
    // A game uses its connection again after half a minute. Node.js would close it after some seconds.
    opened.keepAliveTimeout = 0;
    opened.setTimeout(reaperMs);
    try {
      // The name "localhost" could mean another address. If the app listened on all addresses, Windows would report no
      // error when another program already uses the port on 127.0.0.1.
      await once(opened.listen(port, '127.0.0.1'), 'listening');
    } catch (error) {
      if (server === opened) server = undefined;
      const isTaken = isRecord(error) && error.code === 'EADDRINUSE';
      return refuse(isTaken ? 'port_in_use' : 'listen_failed', `listener unavailable on ${port}: ${errorText(error)}`);
    }
    opened.on('error', (error) => console.log(`[gsi] listener error on ${port}: ${errorText(error)}`));
    if (server !== opened) return { ok: false, reason: 'stopped' };
    reason = null;
    return { ok: true };
  }

  return {
    async start() {
      if (server?.listening) return { ok: true };
      binding ??= bind().finally(() => (binding = undefined));
      return binding;
    },
    async stop() {
      const closing = server;
      server = undefined;
      // A port that is still being opened can be closed only afterwards.
      await binding;
      reason = 'stopped';
      if (!closing?.listening) return;
      const closed = once(closing, 'close');
      closing.close();
      closing.closeAllConnections();
      await closed;
    },
    status: () => ({ listening: server?.listening ?? false, reason, port, lastBeatAt }),
  };
}

export function newToken(): string {
  return randomBytes(24).toString('base64url');
}

/** A refused request loses its connection, since web pages could otherwise use up all connections. */
function answer(response: ServerResponse, status: number): void {
  if (response.writableEnded) return;
  response.statusCode = status;
  if (status !== 200) response.setHeader('Connection', 'close');
  response.end();
}

function readBody(
  request: IncomingMessage,
  response: ServerResponse,
  onBody: (body: Buffer, response: ServerResponse) => void,
): void {
  const [path] = (request.url ?? '').split('?');
  if (request.method !== 'POST' || path !== GSI_PATH) return answer(response, 404);
  let chunks: Buffer[] = [];
  let size = 0;
  request.on('data', (chunk: Buffer) => {
    size += chunk.length;
    if (size <= MAX_BODY_BYTES) return void chunks.push(chunk);
    chunks = [];
    answer(response, 413);
  });
  request.on('error', () => answer(response, 400));
  request.on('end', () => response.writableEnded || onBody(Buffer.concat(chunks), response));
}

/** The text after the first "token" in a request. */
const SHOWN_TOKEN = /"token"\s*:\s*("(?:[^"\\]|\\.){0,768}")/;

/** Looks for the token first: otherwise a web page could keep the app busy with deeply nested data. */
function payloadOf(body: Buffer, token: string): Readonly<Record<string, unknown>> | undefined {
  const shown = SHOWN_TOKEN.exec(body.toString('latin1'))?.[1] ?? '';
  if (!tokenMatches(parseJson(shown), token)) return undefined;
  const payload = recordOf(parseJson(body.toString()));
  return tokenMatches(recordOf(payload.auth).token, token) ? payload : undefined;
}

/** Takes the same time for every text, so that nobody can guess the secret from the time. */
function tokenMatches(sent: unknown, token: string): boolean {
  if (typeof sent !== 'string') return false;
  const texts = [sent.slice(0, MAX_TOKEN_LEN), token].map((text) => Buffer.from(text));
  const length = Math.max(...texts.map((text) => text.length));
  const [a, b] = texts.map((text) => Buffer.concat([text], length)) as [Buffer, Buffer];
  return timingSafeEqual(a, b) && sent.length === token.length;
}
