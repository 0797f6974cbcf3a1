import { request } from 'node:http';
import { createServer } from 'node:net';
import { once } from 'node:events';
import { expect, onTestFinished, test, vi } from 'vitest';
import { layWindows } from '../../../dev/games/windows.ts';
import { eventually } from '../../../test/support/eventually.ts';
import { freePort } from '../../../test/support/free-port.ts';
import { temporaryFolder } from '../../../test/support/temporary-folder.ts';
import { gsiIdentity } from './identity.ts';
import { nothingInstalled } from './steam/cfg-installer.ts';
import type { Installs } from './steam/setup.ts';
import { createGameStateSupervisor, type SupervisorDeps } from './supervisor.ts';

const log = vi.spyOn(console, 'log').mockReturnValue();
const NOTHING: Installs = { cs2: nothingInstalled('cs2'), dota2: nothingInstalled('dota2') };

function preferencesWith(adsGameState: unknown) {
  const written: unknown[] = [];
  return {
    written,
    readPrefs: () => ({ adsGameState }),
    writePref: (key: string, value: unknown) => void written.push({ [key]: value }),
  };
}

async function create(more: Partial<SupervisorDeps> = {}) {
  const port = await freePort();
  const posts: object[] = [];
  const supervisor = createGameStateSupervisor({
    async post(_path, body) {
      posts.push(body);
      return { ok: true, status: 200, data: null };
    },
    preferences: preferencesWith({ token: 'secret-token', port }),
    setUpSteamGames: async () => NOTHING,
    platform: 'linux',
    env: {},
    ...more,
  });
  onTestFinished(() => supervisor.stop());
  return { supervisor, port, posts };
}

function postTo(port: number): void {
  const body = { provider: { appid: 730 }, map: { phase: 'live', name: 'de_dust2' }, auth: { token: 'secret-token' } };
  const posting = request({ port, path: '/gsi', method: 'POST', agent: false }, (response) => response.resume());
  posting.on('error', () => undefined).end(JSON.stringify(body));
}

test('the report of a game reaches the service, also after detection was stopped and started again', async () => {
  const { supervisor, port, posts } = await create();
  expect(supervisor.status()).toMatchObject({ running: false, gsi: { state: 'not_listening' } });
  for (const count of [1, 2]) {
    expect(await supervisor.start()).toEqual({ ok: true, listener: { ok: true } });
    expect(await supervisor.start()).toEqual({ ok: true });
    postTo(port);
    await eventually(() => supervisor.status().gsi.state === 'live');
    const { sends, coalesced } = supervisor.status().transport;
    expect([posts.length, sends + coalesced]).toEqual([1, count]);
    await supervisor.stop();
    expect(supervisor.status()).toMatchObject({ running: false, port, gsi: { reason: 'stopped' } });
  }
  expect(JSON.stringify([supervisor.status(), log.mock.calls])).not.toContain('secret-token');
});

test('if the port is taken, only the games that report to it are missing', async () => {
  const { supervisor, port } = await create();
  const other = createServer().listen(port, '127.0.0.1');
  await once(other, 'listening');
  onTestFinished(() => void other.close());
  expect(await supervisor.start()).toEqual({ ok: true, listener: { ok: false, reason: 'port_in_use' } });
  expect(supervisor.status()).toMatchObject({ running: true, presence: { reason: 'unsupported_platform' } });
});

test('a stop while the games are being set up leaves nothing running', async () => {
  const folder = temporaryFolder();
  const pc = layWindows(folder);
  let finish = () => {};
  const setUpSteamGames = () => new Promise<Installs>((resolve) => (finish = () => resolve(NOTHING)));
  const ensureVisionWindow = vi.fn(() => ({ ok: true }));
  const { supervisor, port } = await create({ setUpSteamGames, ensureVisionWindow, platform: 'win32', env: pc.env });
  const starting = supervisor.start();
  await supervisor.stop();
  finish();
  expect(await starting).toEqual({ ok: true, listener: { ok: false, reason: 'stopped' } });
  expect(supervisor.status()).toMatchObject({
    running: false,
    gsi: { listening: false },
    presence: { running: false },
  });
  const free = createServer().listen(port, '127.0.0.1');
  await once(free, 'listening');
  free.close();
  for (const game of ['fortnite', 'lol']) expect(supervisor.arm(game)).toEqual({ ok: false, reason: 'not_started' });
});

test('a look at the processes that ends after the stop opens no window', async () => {
  const pc = layWindows(temporaryFolder());
  pc.breakPowershell(`sleep 0.2; yes r5apex | head -n 20`);
  const ensureVisionWindow = vi.fn(() => ({ ok: true }));
  const { supervisor, posts } = await create({ ensureVisionWindow, platform: 'win32', env: pc.env });
  await supervisor.start();
  await supervisor.stop();
  await eventually(() => supervisor.status().presence.polls === 1);
  await eventually(() => supervisor.status().presence.fgProbes === 1);
  expect([ensureVisionWindow.mock.calls, posts]).toEqual([[], []]);
});

test('only Fortnite and League have a detector to start', async () => {
  const { env } = layWindows(temporaryFolder());
  const { supervisor } = await create({ platform: 'win32', env });
  await supervisor.start();
  for (const game of ['cs2', 'apex', '']) expect(supervisor.arm(game)).toEqual({ ok: false, reason: 'nothing_to_arm' });
  for (const game of ['lol', 'fortnite', 'fortnite']) expect(supervisor.arm(game)).toEqual({ ok: true });
  expect(supervisor.status()).toMatchObject({ lcu: { state: 'waiting' }, fortnite: { state: 'no_log' } });
});

const MINTED = expect.stringMatching(/^[\w-]{32}$/);

test.each([
  [{ token: 'kept', port: 4000 }, { token: 'kept', port: 4000 }, false],
  [{ token: 'kept', port: '4000' }, { token: 'kept', port: 30_599 }, true],
  [{ token: 'not kept', port: 4000 }, { token: MINTED, port: 4000 }, true],
  [undefined, { token: MINTED, port: 30_599 }, true],
])('with %j stored, the games get %j', (stored, identity, isWritten) => {
  const preferences = preferencesWith(stored);
  const given = gsiIdentity(preferences);
  expect(given).toEqual(identity);
  expect(preferences.written).toEqual(isWritten ? [{ adsGameState: given }] : []);
});
