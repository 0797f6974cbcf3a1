import { beforeEach, expect, test, vi } from 'vitest';
import type { ApiResult } from '#protocol/api-result.ts';
import { createAudioMatrix } from './audio-matrix.ts';

beforeEach(() => {
  vi.useFakeTimers();
  return () => void vi.useRealTimers();
});

const without = (busId: string, outputRef: string) => ({ busId, outputRef, included: false });
const answered = (data: unknown): ApiResult => ({ ok: true, status: 200, data });

function setUp(isMultitrack: boolean) {
  const told: unknown[] = [];
  const service: { answer: Promise<ApiResult> } = { answer: Promise.resolve(answered({})) };
  const read = createAudioMatrix({
    apiFetch: () => service.answer,
    streaming: { setAudioMatrix: () => undefined, setMultitrackSource: (count) => void told.push(count) },
    isMultitrack,
  });
  return { told, service, read };
}

const MATRIX = { buses: ['Mic', 'Music'], destinations: [{ id: 1 }, { id: 2 }] };

test.each([
  ['a recording without music gets a track of its own', false, [without('Music', 'vod')], 0, 0b10],
  [
    'a destination without music gets a track of its own, if that is offered',
    true,
    [without('Music', 'dest:1')],
    2,
    0b11,
  ],
  ['one track is enough if all outputs get the same sound', true, [], 0, 0b1],
])('%s', async (_when, isMultitrack, cells, trackCount, recTracksMask) => {
  const { told, service, read } = setUp(isMultitrack);
  service.answer = Promise.resolve(answered({ ...MATRIX, cells }));
  expect(await read()).toMatchObject({ recTracksMask });
  expect(told).toEqual([trackCount]);
});

test('once the streamer has removed their choice, the destinations hear the full mix again', async () => {
  const { told, service, read } = setUp(true);
  expect(await read()).toBeUndefined();
  expect(told).toEqual([]);
  service.answer = Promise.resolve(answered({ ...MATRIX, cells: [without('Music', 'dest:1')] }));
  await read();
  service.answer = Promise.resolve(answered({ buses: [] }));
  expect([await read(), await read()]).toEqual([undefined, undefined]);
  expect(told).toEqual([2, 0]);
});

test('if the service does not answer, the sound stays as it was and Go Live does not wait', async () => {
  const { service, read } = setUp(false);
  expect(await read()).toBeUndefined();
  service.answer = Promise.resolve(answered(MATRIX));
  const known = await read();
  service.answer = new Promise(() => undefined);
  const late = read();
  await vi.advanceTimersByTimeAsync(3000);
  expect([known, await late]).toEqual([expect.anything(), known]);
});
