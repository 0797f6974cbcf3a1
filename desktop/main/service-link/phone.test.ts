import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '#platform/os/sleep.ts';
import type { ApiFetch } from '#protocol/api-result.ts';
import { createPhone } from './phone.ts';

const FROM = { window: { id: 1 } };
const PULL = { relayStudioUrl: 'rtmp://relay.example:1936/live/phone_secret' };

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function setUp() {
  const done: unknown[] = [];
  const service = { isSignedIn: true, delayMs: 0, studioKey: 'phone_secret' };
  const apiFetch: ApiFetch = async (path) => {
    done.push(path.replace('/api/streaming/relay/', ''));
    if (service.delayMs > 0) await sleep(service.delayMs);
    if (!service.isSignedIn) return { ok: false, status: 401, data: { error: 'not_signed_in' } };
    return { ok: true, status: 200, data: { host: 'relay.example', rtmpPort: 1936, studioKey: service.studioKey } };
  };
  const streaming = {
    startIrl: (source: object) => void done.push(source),
    stopIrl: () => void done.push('stopIrl'),
  };
  return { done, service, phone: createPhone({ apiFetch, streaming }) };
}

test('the picture of the phone is pulled as soon as somebody has signed in', async () => {
  const { done, service, phone } = setUp();
  service.isSignedIn = false;
  phone.autoArmIrl();
  await vi.advanceTimersByTimeAsync(14_999);
  expect(done).toEqual(['studio-key']);
  service.isSignedIn = true;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(done).toEqual(['studio-key', 'studio-key', PULL]);
  expect(await phone.handlers['irl.start'](undefined, FROM)).toEqual({ ok: true, already: true });
  expect(done).toHaveLength(3);

  await phone.handlers['irl.stop'](undefined, FROM);
  expect(await phone.handlers['irl.start'](undefined, FROM)).toEqual({ ok: true });
  expect(done.at(-1)).toEqual(PULL);
});

test('another account gets its own phone', async () => {
  const { done, service, phone } = setUp();
  phone.autoArmIrl();
  await vi.advanceTimersByTimeAsync(0);
  service.studioKey = 'other_secret';
  phone.ownerChanged();
  await vi.advanceTimersByTimeAsync(60_000);
  const otherPull = { relayStudioUrl: 'rtmp://relay.example:1936/live/other_secret' };
  expect(done).toEqual(['studio-key', PULL, 'stopIrl', 'studio-key', otherPull]);
});

test('a stop also cancels a start that still waits for the service', async () => {
  const { done, service, phone } = setUp();
  service.delayMs = 1000;
  phone.autoArmIrl();
  const started = phone.handlers['irl.start'](undefined, FROM);
  const stopped = phone.handlers['irl.stop'](undefined, FROM);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await started).toEqual({ ok: false, error: 'stopped' });
  expect(await stopped).toEqual({ ok: true });
  expect(done).toEqual(['studio-key', 'studio-key', 'stopIrl', 'stop']);
});
