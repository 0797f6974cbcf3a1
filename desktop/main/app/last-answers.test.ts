import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ApiResult } from '#protocol/api-result.ts';
import { createLastAnswers } from './last-answers.ts';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const SAID: ApiResult = { ok: true, status: 200, data: { scenes: [1] } };
const never = new Promise<never>(() => undefined);

test.each<[string, ApiResult | Promise<never>, boolean]>([
  ['is out of reach', { ok: false, status: 0, data: { error: 'refused' } }, true],
  ['fails', { ok: false, status: 503, data: null }, true],
  ['sends a page', { ok: true, status: 200, data: null }, true],
  ['says nothing', never, true],
  ['refuses', { ok: false, status: 401, data: null }, false],
  ['says something else', { ok: true, status: 200, data: { scenes: [] } }, false],
])('decides whether the last known answer is used when the service %s', async (_trouble, answer, isServed) => {
  let next: ApiResult | Promise<ApiResult> = SAID;
  const reads = createLastAnswers(async () => next, ['/scenes']);
  await reads.apiFetch('/scenes');
  next = answer;
  const reading = reads.apiFetch('/scenes');
  await vi.advanceTimersByTimeAsync(2000);
  expect(await reading).toEqual(isServed ? { ...SAID, askedAt: expect.any(Number) } : answer);
  if (answer === never) return;
  expect(await reads.apiFetch('/scenes', { method: 'POST' })).toBe(answer);
  expect(await reads.apiFetch('/others')).toBe(answer);
  reads.forget();
  expect(await reads.apiFetch('/scenes')).toBe(answer);
});
