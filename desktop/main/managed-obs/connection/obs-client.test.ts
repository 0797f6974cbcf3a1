import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { WebSocketServer, type WebSocket } from 'ws';
import { connectObs } from './obs-client.ts';

/** An OBS played by the test: it says hello, and lets everybody in who answers. */
async function serveObs(hello: object, onRequest: (socket: WebSocket, requestId: string) => void = () => undefined) {
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  onTestFinished(() => server.close());
  server.on('connection', (socket) => {
    const send = (op: number, d: object) => socket.send(JSON.stringify({ op, d }));
    send(0, hello);
    socket.on('message', (raw: Buffer) => {
      const { op, d } = JSON.parse(raw.toString()) as { op: number; d: { requestId: string } };
      if (op === 1) send(2, {});
      else onRequest(socket, d.requestId);
    });
  });
  await once(server, 'listening');
  return (server.address() as AddressInfo).port;
}

const WITH_PASSWORD = { authentication: { salt: 'salt', challenge: 'challenge' } };

test('an OBS that lets everybody in is not ours', async () => {
  const port = await serveObs({});
  await expect(connectObs({ port, password: 'secret' })).rejects.toThrow('Another OBS answers');
});

test('a pending request fails when OBS goes, and so does every later one', async () => {
  const port = await serveObs(WITH_PASSWORD, (socket) => socket.terminate());
  const obs = await connectObs({ port, password: 'secret' });
  await expect(obs.request('StartStream')).rejects.toThrow('OBS closed the connection');
  expect(obs.gone.aborted).toBe(true);
  await expect(obs.request('StopStream')).rejects.toThrow('OBS is gone');
});

test('a connection that is called off while OBS starts leaves nothing open', async () => {
  const port = await serveObs({});
  const launch = new AbortController();
  const connecting = connectObs({ port, password: 'secret', signal: launch.signal });
  launch.abort();
  await expect(connecting).rejects.toThrow('called off');
});
