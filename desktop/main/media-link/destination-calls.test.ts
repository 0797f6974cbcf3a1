import { expect, test } from 'vitest';
import type { ApiResult } from '#protocol/api-result.ts';
import { createDestinationCalls } from './destination-calls.ts';

const KEY = { serverUrl: 'rtmp://a.example/app', streamKey: 'k' };
const ok = (data: unknown): ApiResult => ({ ok: true, status: 200, data });

/** The fake service answers each request only when the test says so. */
function createCalls() {
  const asked: { path: string; answer: (result: ApiResult) => void }[] = [];
  const calls = createDestinationCalls((path) => new Promise((answer) => void asked.push({ path, answer })));
  return { ...calls, asked };
}

test.each<[string, ApiResult, unknown]>([
  ['a key', ok(KEY), KEY],
  ['half a key, which nobody can publish with', ok({ serverUrl: 'rtmp://a.example/app' }), null],
  ['a refusal', { ok: false, status: 404, data: null }, null],
  ['no connection', { ok: false, status: 0, data: null }, undefined],
  ['an overloaded service', { ok: false, status: 503, data: null }, undefined],
  ['too many questions', { ok: false, status: 429, data: null }, undefined],
  ["a hotel's own page", ok(null), undefined],
])('the service answers with %s', async (_, result, answer) => {
  const { fetchKeys, lastKeys, asked } = createCalls();
  const first = fetchKeys('a/b');
  expect(asked[0]?.path).toBe('/api/streaming/destinations/a%2Fb/key');
  asked[0]?.answer(ok({ ...KEY, streamKey: 'earlier' }));
  await first;
  const second = fetchKeys('a/b');
  asked[1]?.answer(result);
  expect(await second).toEqual(answer);
  expect(await lastKeys('a/b')).toEqual(answer === undefined ? { ...KEY, streamKey: 'earlier' } : answer);
});

test('the answer to the latest question is kept, and no answer is kept for an account that has signed out', async () => {
  const { fetchKeys, lastKeys, forgetDestinations, asked } = createCalls();
  const answers = [fetchKeys('__list__'), fetchKeys('__list__'), fetchKeys('__list__')];
  asked[1]?.answer(ok({ destinations: [{ id: 'new' }] }));
  await answers[1];
  asked[0]?.answer(ok({ destinations: [{ id: 'old' }] }));
  expect(await answers[0]).toMatchObject([{ id: 'new' }]);
  forgetDestinations();
  asked[2]?.answer(ok({ destinations: [{ id: 'new' }] }));
  await answers[2];
  expect(lastKeys('__list__')).toBeUndefined();
});
