import { expect, test, vi } from 'vitest';
import { decideRemoteGoLive, flagsToWrite, remoteGoLiveMode } from './remote-go-live.ts';
import { createRemoteOrders } from './remote-orders.ts';

const CALM = {
  isHandled: false,
  forceEnd: false,
  live: false,
  userStoppedAt: undefined,
  mayPrecedeStop: false,
  mayBeWithdrawn: false,
  now: 30_000,
};
const remote = { since: 7, setup: 'pc_studio' };

test.each([
  ['a new command', {}, 'start'],
  ['a command that was carried out', { isHandled: true }, 'none'],
  ['a command without its identifier', { remote: { setup: 'pc_studio' } }, 'none'],
  [
    'a setup of a later build, even during an end for everyone',
    { remote: { since: 7, setup: 'x' }, forceEnd: true },
    'skip',
  ],
  ['a command during an end for everyone', { forceEnd: true, live: true }, 'wait'],
  ['a command for a PC that is on air', { live: true }, 'skip'],
  ['a command just after a Stop on the PC', { userStoppedAt: 1 }, 'skip'],
  ['a command that may be older than a Stop on the PC', { userStoppedAt: 0, mayPrecedeStop: true }, 'skip'],
  ['a command half a minute after a Stop on the PC', { userStoppedAt: 0 }, 'start'],
])('decides about a Go Live from the phone: %s', (_what, facts, action) => {
  expect(decideRemoteGoLive({ ...CALM, remote, ...facts }).action).toBe(action);
});

test('the setup decides the mode, and only settings that differ are written', () => {
  const cloud = { studioDesired: true, cloudStudioEnabled: true };
  expect(remoteGoLiveMode('pc_studio', { studioDesired: true })).toBe('studio-local-cloud');
  expect(remoteGoLiveMode('pc_studio', cloud)).toBe('studio-cloud');
  expect(flagsToWrite('studio-cloud', cloud)).toEqual({ ...cloud, cloudEnabled: true });
  expect(flagsToWrite('irl', {})).toBeUndefined();
});

test('a command with an unreadable setup gets an answer too', async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  const apiFetch = vi.fn(async () => ({ ok: true, status: 200, data: null }));
  const remoteOrders = createRemoteOrders({
    apiFetch,
    preferences: { readPrefs: () => ({}), writePref: () => undefined },
    isTaken: () => false,
    stoppedAt: () => undefined,
    start: async () => ({ ok: true }),
  });
  const body = { remoteGoLive: { since: 7, setup: { toString: 1 } } };
  await remoteOrders.maybeRunRemoteGoLive({ body, shared: {}, isWhole: true, askedAt: 0 });
  expect(apiFetch).toHaveBeenCalledWith(expect.anything(), {
    method: 'POST',
    body: { since: 7, outcome: 'unknown_setup' },
  });
});
