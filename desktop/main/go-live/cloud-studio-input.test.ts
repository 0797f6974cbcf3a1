import { expect, test } from 'vitest';
import { assignInputBusy, assignPath, decideCloudStudioTick, inputBusyEvent } from './cloud-studio-input.ts';

const AT_REST = {
  inputOwner: undefined,
  pending: false,
  pendingSince: undefined,
  engaged: false,
  broadcasting: false,
  now: 600_000,
};
const PENDING = { pending: true, engaged: true, pendingSince: 0 };

test.each([
  ['without a Go Live on this PC', {}, 'idle'],
  ['while the phone has the input', { inputOwner: 'phone' }, 'idle'],
  ['when the phone takes the input from a Go Live on this PC', { ...PENDING, inputOwner: 'phone' }, 'yield'],
  ['while a PC is named as the owner of the input', { ...PENDING, inputOwner: 'desktop' }, 'poll'],
  ['exactly ten minutes after a Go Live that still waits', PENDING, 'poll'],
  ['more than ten minutes after a Go Live that still waits', { ...PENDING, now: 600_001 }, 'expire'],
  ['on air, however long the start took', { ...PENDING, broadcasting: true, now: 600_001 }, 'poll'],
])('decides about the cloud studio %s', (_when, facts, action) => {
  expect(decideCloudStudioTick({ ...AT_REST, ...facts }).action).toBe(action);
});

test('a request for the input leaves out what is unknown', () => {
  expect(assignPath({ tracks: 1 })).toBe('/api/streaming/cloud-studio/assign?source=desktop');
  expect(assignPath({ tracks: 12, deviceId: 'a b', takeover: true })).toBe(
    '/api/streaming/cloud-studio/assign?source=desktop&audioTracks=9&deviceId=a%20b&takeover=1',
  );
});

test('a busy input always has an owner, even if the service names none', () => {
  const busy = (data: unknown, status = 409) => assignInputBusy({ ok: false, status, data });
  expect(busy({ error: 'input_busy' })).toEqual({ owner: 'phone' });
  expect([busy({ error: 'other' }), busy({ error: 'input_busy' }, 500), assignInputBusy(undefined)]).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
  expect(inputBusyEvent({ owner: 'tv', ownerName: '  ' }, 1)).toEqual({ owner: 'phone', ownerName: null, ts: 1 });
});
