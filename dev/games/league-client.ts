/**
 * Stands in for the League of Legends client. Its lockfile names the port at which it tells the app the phase of the
 * match over HTTPS, and each new phase once over a WebSocket.
 */
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:https';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { TLSSocket } from 'node:tls';
import { WebSocketServer, type WebSocket } from 'ws';

const TOPIC = 'OnJsonApiEvent_lol-gameflow_v1_gameflow-phase';
const PHASE_PATH = '/lol-gameflow/v1/gameflow-phase';
const SUBSCRIBE = 5;
const EVENT = 8;
/** The real client, too, creates an empty lockfile and fills it a moment later. */
const EMPTY_LOCKFILE_MS = 50;

export interface Certificate {
  readonly key: string;
  readonly cert: string;
}

export interface LeagueClient {
  readonly port: number;
  readonly password: string;
  /** The method and path of each request, including requests that the client refused. */
  readonly heard: readonly string[];
  /** Since the certificate last changed, and without connections that are still open. */
  readonly bytesHeard: () => number;
  readonly subscribers: () => number;
  readonly enter: (phase: string) => void;
  readonly send: (message: string) => void;
  /** New connections get this certificate. */
  readonly showCertificate: (certificate: Certificate) => void;
  readonly dropConnections: () => void;
  readonly close: () => Promise<void>;
}

export function newCertificate(): Certificate {
  const folder = mkdtempSync(join(tmpdir(), 'league-certificate-'));
  const [key, cert] = [join(folder, 'key'), join(folder, 'cert')];
  const subject = ['-subj', '/CN=rclient', '-days', '2'];
  const how = ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes'];
  execFileSync('openssl', ['req', '-x509', ...how, ...subject, '-keyout', key, '-out', cert], { stdio: 'ignore' });
  const made = { key: readFileSync(key, 'utf8'), cert: readFileSync(cert, 'utf8') };
  rmSync(folder, { recursive: true });
  return made;
}

export async function startLeagueClient(
  lockfile: string,
  certificate = newCertificate(),
  phase = 'None',
): Promise<LeagueClient> {
  const password = randomBytes(16).toString('base64url');
  const login = `Basic ${Buffer.from(`riot:${password}`).toString('base64')}`;
  const heard: string[] = [];
  const sockets = new Set<TLSSocket>();
  const subscribers = new Set<WebSocket>();
  let current = phase;
  let bytesHeard = 0;
  let shownSince = 0;

  const server: Server = createServer(certificate, (request, response) => {
    heard.push(`${request.method} ${request.url}`);
    if (request.headers.authorization !== login) return response.writeHead(401).end();
    if (request.url !== PHASE_PATH) return response.writeHead(404).end('{"errorCode":"RESOURCE_NOT_FOUND"}');
    response.setHeader('Content-Type', 'application/json').end(JSON.stringify(current));
  });
  server.on('secureConnection', (socket) => {
    const since = shownSince;
    sockets.add(socket);
    socket.once('close', () => {
      sockets.delete(socket);
      if (since === shownSince) bytesHeard += socket.bytesRead;
    });
    // A connection breaks off with an error if the app crashes, for example.
    socket.on('error', () => undefined);
  });
  const webSockets = new WebSocketServer({ noServer: true });
  server.on('upgrade', (request, socket, head) => {
    heard.push(`UPGRADE ${request.url}`);
    if (request.headers.authorization !== login) return socket.end('HTTP/1.1 401 Unauthorized\r\n\r\n');
    webSockets.handleUpgrade(request, socket, head, (client) => {
      client.on('message', (message: Buffer) => {
        if (message.toString() === JSON.stringify([SUBSCRIBE, TOPIC])) subscribers.add(client);
      });
      client.once('close', () => subscribers.delete(client));
    });
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const address = server.address();
  const port = typeof address === 'object' && address ? address.port : 0;
  const send = (message: string) => {
    for (const client of subscribers) client.send(message);
  };

  mkdirSync(dirname(lockfile), { recursive: true });
  writeFileSync(lockfile, '');
  setTimeout(() => writeFileSync(lockfile, `LeagueClient:${process.pid}:${port}:${password}:https`), EMPTY_LOCKFILE_MS);

  return {
    port,
    password,
    heard,
    bytesHeard: () => bytesHeard,
    subscribers: () => subscribers.size,
    enter(next) {
      if (next === current) return;
      current = next;
      send(JSON.stringify([EVENT, TOPIC, { data: next, eventType: 'Update', uri: PHASE_PATH }]));
    },
    send,
    showCertificate(next) {
      server.setSecureContext(next);
      bytesHeard = 0;
      shownSince += 1;
    },
    dropConnections() {
      for (const socket of sockets) socket.destroy();
    },
    async close() {
      rmSync(lockfile, { force: true });
      for (const socket of sockets) socket.destroy();
      const closed = once(server, 'close');
      server.close();
      await closed;
    },
  };
}
