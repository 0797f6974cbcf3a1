import { once } from 'node:events';
import { createServer, type AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { createServiceCalls } from './host-calls.ts';

/** The fake service gives `answers`, by the path of the request, and refuses all other requests. */
function createCalls(answers: Readonly<Record<string, unknown>>) {
  return createServiceCalls((path) =>
    Promise.resolve(
      path in answers ? { ok: true, status: 200, data: answers[path] } : { ok: false, status: 401, data: null },
    ),
  );
}

test('the service is asked for a relay other than the relays that have failed', async () => {
  const { cloudPickServer } = createCalls({
    '/api/streaming/relay/region': { hostname: 'a', region: 'eu' },
    '/api/streaming/relay/region?exclude=a,b': { hostname: 'c' },
  });
  expect(await cloudPickServer([])).toEqual({ hostname: 'a', region: 'eu' });
  expect(await cloudPickServer(['a', 'b'])).toEqual({ hostname: 'c' });
  expect(await cloudPickServer(['c'])).toBeNull();
});

test('missing totals of the relay become 0, and a stream key in its error message is masked', async () => {
  const errorMessage = 'rtmp://twitch.example/app/live_secret refused';
  const dests = [{ platform: 'twitch', bytesOut: '12', peakFps: null, errorMessage }, { bytesOut: 3 }, null];
  const { cloudFetchSummary } = createCalls({ '/api/streaming/relay/session/s%2F1/summary': { dests } });
  const totals = { bytesOut: 12, peakKbps: 0, droppedFrames: 0, peakFps: 0 };
  expect(await cloudFetchSummary('s/1')).toEqual({
    dests: [{ platform: 'twitch', ...totals, errorMessage: 'rtmp://twitch.example/app/*** refused' }],
  });
});

test('a relay counts as reachable when it takes a connection', async () => {
  const { cloudProbe } = createCalls({});
  const relay = createServer().listen(0, '127.0.0.1');
  await once(relay, 'listening');
  const { port } = relay.address() as AddressInfo;
  expect(await cloudProbe('127.0.0.1', port)).toBe(true);
  await new Promise((resolve) => relay.close(resolve));
  expect(await cloudProbe('127.0.0.1', port)).toBe(false);
});
