import { expect, test } from 'vitest';
import { formatBitrate, formatBytes, formatDuration, preflight } from './preflight.ts';

test.each([
  [{ targetSec: 3600, bitrateKbps: 8000 }, true, '60 minutes at 8 Mbps needs about 3.6 GB of free disk.'],
  [
    { targetSec: 3600, bitrateKbps: 8000, freeBytes: 4.2e9 },
    false,
    '60 minutes at 8 Mbps needs about 3.6 GB and this drive has 4.2 GB free.',
  ],
  [
    { targetSec: 90, bitrateKbps: 6000, freeBytes: 1e9 + 67_500_000 },
    true,
    '90 seconds at 6 Mbps needs about 68 MB of free disk.',
  ],
  [
    { targetSec: 90, bitrateKbps: 6000, freeBytes: 67_499_999, headroomBytes: -1 },
    false,
    '90 seconds at 6 Mbps needs about 68 MB and this drive has 67 MB free.',
  ],
])('the message for %o tells the space needed and the space free', (request, ok, message) => {
  expect(preflight(request)).toMatchObject({ ok, message });
});

test('sizes, times and bitrates are written as people write them', () => {
  expect([12e9, 999_999, 0, Number.NaN].map(formatBytes)).toEqual(['12.0 GB', '1000 KB', '0 KB', '0 KB']);
  expect([60, 1, 0].map(formatDuration)).toEqual(['1 minute', '1 second', '0 seconds']);
  expect([6500, 12_345, 0].map(formatBitrate)).toEqual(['6.5 Mbps', '12 Mbps', '0 Mbps']);
});
