import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { WebSocketServer, type WebSocket } from 'ws';
import { connectWithRetry } from '../launch/connect.ts';
import { connectObs } from './obs-client.ts';

interface Request {
  readonly requestId: string;
  readonly requestType: string;
}

/** A stand-in for OBS that accepts every password. */
async function serveObs(hello: object, onRequest: (socket: WebSocket, request: Request) => void = () => undefined) {
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  onTestFinished(() => server.close());
  server.on('connection', (socket) => {
    const send = (op: number, d: object) => socket.send(JSON.stringify({ op, d }));
    send(0, hello);
    socket.on('message', (raw: Buffer) => {
      const { op, d } = JSON.parse(raw.toString()) as { op: number; d: Request };
      if (op === 1) send(2, {});
      else onRequest(socket, d);
    });
  });
  await once(server, 'listening');
  return (server.address() as AddressInfo).port;
}

const WITH_PASSWORD = { authentication: { salt: 'salt', challenge: 'challenge' } };

test('the app does not connect to an OBS that asks for no password', async () => {
  const port = await serveObs({});
  await expect(connectObs({ port, password: 'secret' })).rejects.toThrow('Another OBS answers');
});

test('a foreign program on the port of the started OBS is asked only for the mark, and refused without it', async () => {
  const heard: string[] = [];
  const port = await serveObs(WITH_PASSWORD, (socket, { requestId, requestType }) => {
    heard.push(requestType);
    const d = { requestId, requestType, requestStatus: { result: true }, responseData: { parameterValue: 'a guess' } };
    socket.send(JSON.stringify({ op: 7, d }));
  });
  expect(await connectWithRetry({ port, password: 'secret', mark: 'random' })).toBeUndefined();
  expect(heard).toEqual(['GetProfileParameter']);
  expect(await connectWithRetry({ port, password: 'secret', mark: 'a guess' }, 1)).toBeDefined();
});

test('an OBS that accepts connections but never says hello is given up in time', async () => {
  const server = createServer().listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  const onSilence = vi.fn();
  const began = performance.now();
  const { port } = server.address() as AddressInfo;
  expect(await connectWithRetry({ port, password: 'secret', onSilence }, 4)).toBeUndefined();
  expect(performance.now() - began).toBeLessThan(9000);
  expect(onSilence).toHaveBeenCalledOnce();
});

test('when OBS closes the connection, pending and later requests fail', async () => {
  const port = await serveObs(WITH_PASSWORD, (socket) => socket.terminate());
  const obs = await connectObs({ port, password: 'secret' });
  await expect(obs.request('StartStream')).rejects.toThrow('OBS closed the connection');
  expect(obs.gone.aborted).toBe(true);
  await expect(obs.request('StopStream')).rejects.toThrow('OBS is gone');
});

test('the app learns which scene is on air also while OBS opens another collection, and has none', async () => {
  let scene: string | null = 'Game';
  const port = await serveObs(WITH_PASSWORD, (socket, { requestId, requestType }) => {
    const tell = (eventType: string) => socket.send(JSON.stringify({ op: 5, d: { eventType, eventData: {} } }));
    // The real OBS crashes.
    if (requestType === 'GetCurrentProgramScene' && scene === null) return socket.terminate();
    const responseData = { currentProgramSceneName: scene };
    socket.send(
      JSON.stringify({ op: 7, d: { requestId, requestType, requestStatus: { result: true }, responseData } }),
    );
    if (requestType !== 'SetCurrentSceneCollection') return;
    scene = null;
    tell('CurrentSceneCollectionChanging');
    setTimeout(() => {
      scene = 'Talk';
      tell('CurrentSceneCollectionChanged');
    }, 50);
  });
  const obs = await connectObs({ port, password: 'secret' });
  const changing = new Promise<unknown>((resolve) => obs.onEvent(resolve));
  const before = obs.request('GetCurrentProgramScene');
  void obs.request('SetCurrentSceneCollection');
  const meanwhile = obs.request('GetCurrentProgramScene');
  await changing;
  const after = obs.request('GetCurrentProgramScene');
  const names = (await Promise.all([before, meanwhile, after])).map((answer) => answer.currentProgramSceneName);
  expect(names).toEqual(['Game', null, 'Talk']);
});

test('a launch that is called off ends its connection attempt', async () => {
  const port = await serveObs({});
  const launch = new AbortController();
  const connecting = connectObs({ port, password: 'secret', signal: launch.signal });
  launch.abort();
  await expect(connecting).rejects.toThrow('called off');
});

test('when the process of OBS has ended, its connection counts as gone, even if another program keeps it open', async () => {
  const port = await serveObs(WITH_PASSWORD);
  const ended = new AbortController();
  const obs = await connectObs({ port, password: 'secret', signal: ended.signal });
  const answer = obs.request('GetSceneList');
  ended.abort();
  await expect(answer).rejects.toThrow('called off');
  expect(obs.gone.aborted).toBe(true);
});
