import { expect, test } from 'vitest';
import type { ApiResult } from '#protocol/api-result.ts';
import { type Account, createAccount, type OwnerChange } from './account.ts';

test('the account id follows the sign-in, and stays while the service is out of reach', async () => {
  const steps: [ApiResult, string | null][] = [
    [{ ok: false, status: 401, data: { id: 1 } }, null],
    [{ ok: true, status: 200, data: { id: 42 } }, '42'],
    [{ ok: false, status: 0, data: { error: 'offline' } }, '42'],
    [{ ok: true, status: 200, data: null }, '42'],
    [{ ok: true, status: 200, data: { id: 'other' } }, 'other'],
    [{ ok: false, status: 401, data: null }, null],
    [{ ok: true, status: 200, data: { id: null } }, null],
  ];
  const answers = steps.map(([answer]) => answer);
  const { chatlogAccountId, lastAccountId } = createAccount(async () => answers.shift()!);
  for (const [, id] of steps) expect([await chatlogAccountId(), lastAccountId()]).toEqual([id, id]);
});

test.each<[boolean, unknown, unknown[]]>([
  [true, { channels: ['a'] }, ['a']],
  [true, { channels: 'a' }, []],
  [false, { channels: ['a'] }, []],
])('an answer with ok: %s and the data %j gives the channels %j', async (ok, data, channels) => {
  expect(await createAccount(async () => ({ ok, status: 0, data })).chatlogChannels()).toEqual(channels);
});

/**
 * Sets up a PC on which accounts can sign in, and a fake service. The cookie of a request tells the service which
 * account asks.
 */
function setUp(savedPrefs: { readonly ownerId?: string } = {}) {
  const pc = { cookie: 'a' as string | undefined, isBroadcastOn: false, isServiceSilent: false };
  const told: unknown[] = [];
  const prefs = { ...savedPrefs };
  const account: Account = createAccount(
    async (path) => {
      const { cookie, isServiceSilent } = pc;
      await Promise.resolve();
      if (isServiceSilent) return { ok: false, status: 0, data: null };
      if (cookie === undefined) account.signedOut();
      const data = path === '/api/account/' ? { id: cookie } : `${path} of ${cookie}`;
      return cookie === undefined ? { ok: false, status: 401, data: null } : { ok: true, status: 200, data };
    },
    {
      preferences: { readPrefs: () => prefs, writePref: (key, value) => void Object.assign(prefs, { [key]: value }) },
      isBroadcastOn: () => pc.isBroadcastOn,
      onPresence: (presence) => void told.push(presence),
      onGuest: () => void told.push('guest'),
      onOwnerChanged: ({ before, now }: OwnerChange) => void told.push(`${before} → ${now}`),
    },
  );
  const read = async (fetch = account.apiFetch) => (await fetch('scenes')).data;
  const signIn = async (id: string) => {
    account.signingIn();
    pc.cookie = id;
    account.signedIn();
    await account.known();
  };
  return { pc, prefs, told, account, read, signIn };
}
const NOTHING = { error: expect.any(String) as string };

test('off air, this PC works for the account that is signed in, and no account gets an answer for another', async () => {
  const { pc, told, account, read, signIn } = setUp();
  expect(await read()).toBe('scenes of a');
  const ofA = account.forOwner();
  const whilePageComes = read();
  await signIn('a');
  expect(await whilePageComes).toBe('scenes of a');
  const late = read();
  await signIn('b');
  expect([await late, await read(ofA), await read()]).toEqual([NOTHING, NOTHING, 'scenes of b']);
  pc.cookie = undefined;
  expect([await read(), await read()]).toEqual([NOTHING, NOTHING]);
  await signIn('a');
  expect([await read(ofA), await read()]).toEqual(['scenes of a', 'scenes of a']);
  expect(told.filter((news) => String(news).includes('→'))).toEqual(['a → b', 'b → a']);
});

test('a broadcast stays with the account that began it until it has ended', async () => {
  const { pc, told, account, read, signIn } = setUp();
  await read();
  pc.isBroadcastOn = true;
  await signIn('b');
  expect([await read(), account.isGuestSignedIn(), account.isOwnerSignedIn()]).toEqual([NOTHING, true, false]);
  // Account b is already signed in and only loads another page. The app must not report account b a second time.
  await signIn('b');
  await signIn('a');
  expect([await read(), account.isGuestSignedIn()]).toEqual(['scenes of a', false]);
  await signIn('b');
  pc.isBroadcastOn = false;
  account.look();
  expect(await read()).toBe('scenes of b');
  const returnsAndLeaves = ['signed in', 'still live', 'guest'];
  expect(told).toEqual([...returnsAndLeaves, ...returnsAndLeaves, 'a → b', 'signed in']);
});

test('no answer counts until the page of a sign-in has loaded and the service has named the account', async () => {
  const { pc, account, read } = setUp();
  await read();
  account.signingIn();
  const early = read();
  pc.cookie = 'b';
  pc.isServiceSilent = true;
  account.signedIn();
  expect([await early, await read()]).toEqual([NOTHING, NOTHING]);
  pc.isServiceSilent = false;
  // The first request began while this PC still worked for account a, so it fails and doesn't read the scenes of
  // account b.
  expect([await read(), await read()]).toEqual([NOTHING, 'scenes of b']);
});

test('after a restart of the app, this PC still knows its owner', async () => {
  const { prefs, read } = setUp();
  await read();
  expect(prefs).toEqual({ ownerId: 'a' });
  const { told, signIn } = setUp(prefs);
  await signIn('b');
  expect(told).toContain('a → b');
});
