/*
 * Starts real listeners on free ports of this PC and sends them requests over HTTP or bare
 * connections. Most tests go through two helpers: one starts a listener that collects its readings
 * and is stopped after the test, the other posts a body and turns even a broken connection into an
 * answer. Together they check which reports are accepted, what a refusal leaves behind, how start
 * and stop overlap, and that strangers can't use up the connections.
 */
import { Agent, request } from 'node:http';
import { connect, createServer } from 'node:net';
import { once } from 'node:events';
import { expect, onTestFinished, test, vi } from 'vitest';
import { freePort } from '../../../../test/support/free-port.ts';
import type { GameStateReport } from '#shared/game-state/report.ts';
import { createGsiListener, MAX_BODY_BYTES, MAX_CONNECTIONS, newToken } from './listener.ts';

const TOKEN = newToken();
const CS2 = { provider: { appid: 730 }, map: { phase: 'live', name: 'de_dust2' } };
/**
 * The token comes last and may be of any type, so that a test can also send a list in its place.
 */
const signed = (token: unknown, more: object = CS2) => JSON.stringify({ ...more, auth: { token } });

async function listen(options: { token?: string; reaperMs?: number; onReading?: () => void } = {}) {
  const port = await freePort();
  const readings: GameStateReport[] = [];
  const listener = createGsiListener({
    port,
    token: TOKEN,
    onReading: (reading) => readings.push(reading),
    ...options,
  });
  // Registered before the start, so the port is released even if the check below fails.
  onTestFinished(() => listener.stop());
  expect(await listener.start()).toEqual({ ok: true });
  return { listener, readings, port };
}

interface Answer {
  readonly status: number;
  readonly isKept: boolean;
  readonly body: string;
}

/** Status 0 means that the connection ended without an answer. */
function post(port: number, body: string | Buffer, { path = '/gsi', method = 'POST', agent = new Agent() } = {}) {
  return new Promise<Answer>((resolve) => {
    const posting = request({ port, path, method, agent, headers: { 'Content-Length': Buffer.byteLength(body) } });
    // Resolves instead of rejecting, since the listener may cut off a sender that is still busy
    // with a large body.
    posting.once('error', () => resolve({ status: 0, isKept: false, body: '' }));
    posting.once('response', (response) => {
      let text = '';
      response.on('data', (chunk) => (text += chunk));
      const isKept = response.headers.connection !== 'close';
      response.once('end', () => resolve({ status: response.statusCode ?? 0, isKept, body: text }));
    });
    posting.end(body);
  });
}

test('a report with the right token is accepted, and its connection stays open', async () => {
  const { listener, readings, port } = await listen();
  const startedAt = Date.now();
  // With one socket that is kept alive, the second report can go out over the connection of the
  // first. The path with a query counts as the same path.
  const agent = new Agent({ keepAlive: true, maxSockets: 1 });
  for (const path of ['/gsi', '/gsi?from=game']) {
    expect(await post(port, signed(TOKEN), { agent, path })).toEqual({ status: 200, isKept: true, body: '' });
  }
  agent.destroy();
  expect(readings).toMatchObject([{ game: 'cs2', state: 'in_match' }, { sessionId: 'de_dust2' }]);
  expect(listener.status().lastBeatAt).toBeGreaterThanOrEqual(startedAt);
  // A report from an unknown game shows that a game is there, but tells nothing about a match.
  expect(await post(port, signed(TOKEN, { provider: { appid: 440 } }))).toMatchObject({ status: 200 });
  expect(readings).toHaveLength(2);
});

/**
 * Fills a signed report up to an exact size. The frame with the 32 characters of the token takes
 * 62, so a body of 262144 bytes gets a pad of 262082.
 */
const padded = (length: number) => signed(TOKEN, { pad: 'x'.repeat(length - signed(TOKEN, { pad: '' }).length) });

// Several of these bodies pass the quick search for the token and fail later: in another place, in
// a list around the report, or without valid JSON. The token with "\0" at its end equals the real
// one once both are filled up with zeros, so just the comparison of the lengths refuses it.
test.each<[string, string, Parameters<typeof post>[2] | undefined, number]>([
  ['another token', signed(`${TOKEN}x`), undefined, 403],
  ['a longer text that begins with the token', signed(TOKEN + '\0'), undefined, 403],
  ['the token in another place', JSON.stringify({ ...CS2, token: TOKEN }), undefined, 403],
  ['the token in a list', signed([TOKEN]), undefined, 403],
  ['no JSON', `"token": "${TOKEN}"`, undefined, 403],
  ['a list', `[${signed(TOKEN)}]`, undefined, 403],
  ['nothing', '', undefined, 403],
  ['another path', signed(TOKEN), { path: '/gsight' }, 404],
  ['another method', '', { method: 'GET' }, 404],
  ['a body that is too large', padded(MAX_BODY_BYTES + 1), undefined, 413],
])('%s is refused, and its connection ended', async (_case, body, how, status) => {
  const log = vi.spyOn(console, 'log');
  const { listener, readings, port } = await listen();
  const answer = await post(port, body, how);
  // If the body is large, the connection may end before the sender has read the answer.
  if (status !== 413 || answer.status) expect(answer).toEqual({ status, isKept: false, body: '' });
  const logged = log.mock.calls.filter(([line]) => String(line).startsWith('[gsi]'));
  // A refused request must not count as a sign of life, or the status would call the game live.
  expect([readings, listener.status().lastBeatAt, logged]).toEqual([[], 0, []]);
  // The same listener still works after a refusal, and a body of exactly the largest size is
  // accepted.
  expect(await post(port, padded(MAX_BODY_BYTES))).toMatchObject({ status: 200 });
});

test('a token that is written with JSON escapes is accepted', async () => {
  const { port, readings } = await listen({ token: 'a/b~!' });
  const text = signed('a/b~!').replace('a/b', '\\u0061\\/b');
  expect(await post(port, `{"other":{"token":7},${text.slice(1)}`)).toMatchObject({ status: 200 });
  expect(readings).toHaveLength(1);
});

test('if the receiver of a reading fails, that is logged and the game still gets its answer', async () => {
  const log = vi.spyOn(console, 'log').mockReturnValue();
  const onReading = () => {
    throw new Error('full');
  };
  const { port } = await listen({ onReading });
  // The second report shows that the listener survives the first failure, and that the same
  // message is logged again.
  for (const _ of [1, 2]) expect(await post(port, signed(TOKEN))).toMatchObject({ status: 200 });
  expect(log.mock.calls).toEqual([['[gsi] onReading threw: full'], ['[gsi] onReading threw: full']]);
});

test('a silent connection is ended', async () => {
  const { port } = await listen({ reaperMs: 100 });
  const silent = connect(port, '127.0.0.1');
  // Nothing is sent, so the test can end only when the listener closes the connection after 100 ms
  // of silence.
  await once(silent, 'close');
});

test.each([
  [{ port: 0 }, 'bad_port'],
  [{ port: 30_599.5 }, 'bad_port'],
  [{ token: '' }, 'bad_token'],
  [{ token: 'a b' }, 'bad_token'],
])('%j is refused before anything is opened', async (given, reason) => {
  vi.spyOn(console, 'log').mockReturnValue();
  // Port 1 stands in when a case gives just a bad token. It is never opened, because both checks
  // come before the server is created.
  const listener = createGsiListener({ port: 1, token: TOKEN, onReading: () => {}, ...given });
  expect(await listener.start()).toEqual({ ok: false, reason });
  expect(listener.status()).toMatchObject({ listening: false, reason });
});

test('a port that another program uses can be opened once it is free', async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  const other = createServer().listen(0, '127.0.0.1');
  await once(other, 'listening');
  const { port } = other.address() as { port: number };
  const listener = createGsiListener({ port, token: TOKEN, onReading: () => {} });
  expect(await listener.start()).toEqual({ ok: false, reason: 'port_in_use' });
  other.close();
  await once(other, 'close');
  // Two starts at once share one attempt. If each opened the port for itself, the second would
  // find it taken by the first. The earlier failure must leave nothing behind that blocks a new
  // attempt.
  expect(await Promise.all([listener.start(), listener.start()])).toEqual([{ ok: true }, { ok: true }]);
  await listener.stop();
  expect(listener.status()).toEqual({ listening: false, reason: 'stopped', port, lastBeatAt: 0 });
});

test('a stop while the port is being opened leaves it closed', async () => {
  const port = await freePort();
  const listener = createGsiListener({ port, token: TOKEN, onReading: () => {} });
  const starting = listener.start();
  // The stop waits for the opening to finish and closes the port afterwards, while the waiting
  // start learns that it was stopped.
  await listener.stop();
  expect(await starting).toEqual({ ok: false, reason: 'stopped' });
  // Opening the port again proves that it is free; if it were still in use, the wait below would
  // fail.
  const next = createServer().listen(port, '127.0.0.1');
  await once(next, 'listening');
  next.close();
});

test('a web page that opens many connections cannot shut the game out', async () => {
  const { port } = await listen();
  // Twice the limit is opened, so the listener drops the oldest ones to make room. The empty
  // handler is needed because an error on a dropped connection would otherwise end the test.
  const silent = Array.from({ length: 2 * MAX_CONNECTIONS }, () => connect(port, '127.0.0.1').on('error', () => {}));
  const game = new Agent({ keepAlive: true, maxSockets: 1 });
  expect(await post(port, signed(TOKEN), { agent: game })).toMatchObject({ status: 200 });
  const pages = Array.from({ length: 2 * MAX_CONNECTIONS }, () => new Agent({ keepAlive: true }));
  // The game has shown its token by now, so its connection no longer counts towards the limit, and
  // this second crowd can't push it out.
  await Promise.all(pages.map((agent) => post(port, '[]', { agent })));
  expect(await post(port, signed(TOKEN), { agent: game })).toMatchObject({ status: 200 });
  for (const end of [...silent, game, ...pages]) end.destroy();
});
