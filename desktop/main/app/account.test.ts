import { expect, test } from 'vitest';
import type { ApiResult } from '#protocol/api-result.ts';
import { createAccount } from './account.ts';

test('follows the sign-in, and keeps the known account while the service says nothing', async () => {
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
])('an answer that is ok: %s, with %j, names the channels %j', async (ok, data, channels) => {
  expect(await createAccount(async () => ({ ok, status: 0, data })).chatlogChannels()).toEqual(channels);
});
