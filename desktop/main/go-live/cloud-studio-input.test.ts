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
  ['without a Go Live of this PC', {}, 'idle'],
  ['with the phone at the input', { inputOwner: 'phone' }, 'idle'],
  ['when the phone takes the input', { ...PENDING, inputOwner: 'phone' }, 'yield'],
  ['while another PC is named', { ...PENDING, inputOwner: 'desktop' }, 'poll'],
  ['after exactly ten minutes', PENDING, 'poll'],
  ['a moment later', { ...PENDING, now: 600_001 }, 'expire'],
  ['on air, however long it took', { ...PENDING, broadcasting: true, now: 600_001 }, 'poll'],
])('%s', (_when, facts, action) => {
  expect(decideCloudStudioTick({ ...AT_REST, ...facts }).action).toBe(action);
});

test('a request for the input names only what there is', () => {
  expect(assignPath({ tracks: 1 })).toBe('/api/streaming/cloud-studio/assign?source=desktop');
  expect(assignPath({ tracks: 12, deviceId: 'a b', takeover: true })).toBe(
    '/api/streaming/cloud-studio/assign?source=desktop&audioTracks=9&deviceId=a%20b&takeover=1',
  );
});

test('a busy input is told by its owner, however little the service says', () => {
  const busy = (data: unknown, status = 409) => assignInputBusy({ ok: false, status, data });
  expect(busy({ error: 'input_busy' })).toEqual({ owner: 'phone' });
  expect([busy({ error: 'other' }), busy({ error: 'input_busy' }, 500), assignInputBusy(undefined)]).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
  expect(inputBusyEvent({ owner: 'tv', ownerName: '  ' }, 1)).toEqual({ owner: 'phone', ownerName: null, ts: 1 });
});
