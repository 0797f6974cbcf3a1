import { expect, test } from 'vitest';
import type { ApiResult } from '#protocol/api-result.ts';
import { createAccount } from './account.ts';

test('asks who is signed in until somebody is', async () => {
  const answers: ApiResult[] = [
    { ok: false, status: 401, data: { id: 1 } },
    { ok: true, status: 200, data: { id: null } },
    { ok: true, status: 200, data: { id: 42 } },
  ];
  const { chatlogAccountId } = createAccount(async () => answers.shift() ?? { ok: true, status: 200, data: { id: 7 } });
  expect(await chatlogAccountId()).toBeNull();
  expect(await chatlogAccountId()).toBeNull();
  expect(await chatlogAccountId()).toBe('42');
  expect(await chatlogAccountId()).toBe('42');
});

test.each<[boolean, unknown, unknown[]]>([
  [true, { channels: ['a'] }, ['a']],
  [true, { channels: 'a' }, []],
  [false, { channels: ['a'] }, []],
])('an answer that is ok: %s, with %j, names the channels %j', async (ok, data, channels) => {
  expect(await createAccount(async () => ({ ok, status: 0, data })).chatlogChannels()).toEqual(channels);
});
