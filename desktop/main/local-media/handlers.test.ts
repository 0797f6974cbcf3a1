import { expect, onTestFinished, test, vi } from 'vitest';
import type { Supervisor } from './helper/supervisor.ts';
import { localMediaHandlers } from './handlers.ts';
import { createLocalMedia } from './index.ts';
import { createOnStream } from './now-playing/on-stream.ts';
import { createSongRequests } from './song-requests/song-requests.ts';

const apiFetch = async () => ({ ok: true, status: 200, data: null });
const { signal: quitting } = new AbortController();
const preferences = { readPrefs: () => ({}), writePref: () => {} };

test('without Windows, pages learn that players can’t be reached, and no helper is started', async () => {
  vi.stubEnv('VESK_MEDIA_HELPER', '');
  onTestFinished(() => void vi.unstubAllEnvs());
  const app = { isPackaged: false, userDataDir: '/nowhere' };
  const { handlers } = createLocalMedia({ apiFetch, preferences, app, pushToPages: () => undefined, quitting });
  const from = { window: { id: 1 } };
  const unsupported = { ok: false, error: 'unsupported_platform' };
  expect(await handlers['media.local.status'](undefined, from)).toMatchObject({ ok: true, supported: false });
  expect(await handlers['media.local.control']({ verb: 'dance' }, from)).toEqual(unsupported);
  expect(await handlers['media.local.push']({}, from)).toEqual({ ...unsupported, enabled: false, sessionId: '' });
  expect(await handlers['media.local.push']({ enabled: false }, from)).toMatchObject({ ok: true, enabled: false });
  expect(await handlers['media.local.policy'](undefined, from)).toMatchObject(unsupported);
  expect(await handlers['media.local.syncPolicy'](undefined, from)).toEqual({ ok: false });
});

const SNAP = { id: 'a.exe', status: 'Playing', title: 'Song', hasArt: true };

/** Two music players run: "a.exe" and the app's own player. The function `ask` sends a request as a page does. */
function setUp(more: Partial<Supervisor> = {}) {
  const told: unknown[] = [];
  const tell =
    (fields: object) =>
    async (...command: unknown[]) => {
      told.push(command);
      return { ok: true as const, ...fields };
    };
  const helper: Supervisor = {
    start: () => undefined,
    stop: async () => undefined,
    watch: () => undefined,
    status: () => ({ running: true, ready: true, watching: '', lastError: '', attempt: 0 }),
    sessions: tell({ currentId: 'Vesk.Stream', sessions: [{ id: 'Vesk.Stream' }, { id: 'a.exe' }] }),
    snapshot: tell({ snap: SNAP }),
    art: tell({ b64: 'cover', mime: 'image/jpeg' }),
    control: tell({ applied: true }),
    seek: tell({ applied: false }),
    audioSessions: tell({ audio: { pid: 7, name: 'a' } }),
    setVolume: tell({ applied: true }),
    ...more,
  };
  const world = { helper: () => helper, onStream: createOnStream(apiFetch), selfIds: () => ['Vesk.Stream'] };
  const songRequests = createSongRequests({ ...world, apiFetch, preferences, quitting });
  const handlers = localMediaHandlers({ ...world, isSupported: true, songRequests });
  const ask = (channel: keyof typeof handlers, request: object = {}) =>
    handlers[channel](request as never, { window: { id: 1 } });
  return { ask, told, onStream: world.onStream };
}

test.each([
  ['sessions', {}, { ok: true, currentId: '', sessions: [expect.objectContaining({ id: 'a.exe' })] }],
  ['snapshot', { art: true }, { snapshot: { title: 'Song', artBase64: 'cover', artMime: 'image/jpeg' } }],
  ['control', { verb: ' Skip ' }, { ok: true, applied: true, verb: 'next' }],
  ['control', { verb: 'stop' }, { ok: false, error: 'bad_verb' }],
  ['seek', { position: 100_000 }, { ok: true, applied: false, position: 86_400 }],
  ['seek', { position: 'abc' }, { ok: false, error: 'bad_position' }],
  ['setAppVolume', { sessionId: 'a.exe', pct: 33.3 }, { ok: true, applied: true, pid: 7, level: 0.33 }],
  ['setAppVolume', { sessionId: 'b.exe', pct: 50 }, { ok: false, error: 'no_audio_session' }],
  ['setAppVolume', { sessionId: 'a.exe', pct: 'loud' }, { ok: false, error: 'bad_volume' }],
  ['takeOver', {}, { ok: false, error: 'not_holding' }],
] as const)('answers the request %s with %j', async (method, request, answer) => {
  expect(await setUp().ask(`media.local.${method}`, request)).toMatchObject(answer);
});

test('if the helper fails, the page gets the helper’s error', async () => {
  const failed = async () => ({ ok: false, error: 'helper_timeout' }) as const;
  const { ask } = setUp({ snapshot: failed, art: failed, control: failed });
  expect(await ask('media.local.snapshot')).toEqual({ ok: false, error: 'helper_timeout' });
  expect(await ask('media.local.control', { verb: 'play' })).toEqual({ ok: false, error: 'helper_timeout' });
  const { ask: askWithoutCovers } = setUp({ art: failed });
  expect(await askWithoutCovers('media.local.snapshot', { art: true })).toMatchObject({ snapshot: { title: 'Song' } });
});

test('a player that is taken off the stream while it still answers stays off', async () => {
  let answer = () => {};
  const snapshot = async () => {
    await new Promise<void>((resolve) => (answer = resolve));
    return { ok: true as const, snap: SNAP };
  };
  const { ask, onStream } = setUp({ snapshot });
  const pushed = ask('media.local.push', { sessionId: 'a.exe' });
  await ask('media.local.push', { enabled: false });
  answer();
  await pushed;
  expect(onStream.state().armed).toBe(false);
});
