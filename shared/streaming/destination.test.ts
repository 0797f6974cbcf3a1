import { expect, test } from 'vitest';
import { parseDestinationKey, parseDestinations } from './destination.ts';

test('the destination list is read row by row, and unknown fields stay as they came', () => {
  const rows = parseDestinations([
    { id: 7, isEnabled: true, platform: 'kick', label: 'Main', resolution: '1280x720', fps: '60', color: 'red' },
    { id: 'b', isEnabled: 'yes', platform: 5, canvasId: 'portrait' },
    // A value that is nested as deeply as `theme` can't be sent to another process.
    { id: 3, isEnabled: true, colors: ['red'], theme: JSON.parse('['.repeat(20_000) + ']'.repeat(20_000)) },
    { id: '', isEnabled: true },
    { isEnabled: true },
    null,
  ]);
  expect(rows).toEqual([
    {
      id: 7,
      isEnabled: true,
      platform: 'kick',
      label: 'Main',
      canvasId: null,
      resolution: '1280x720',
      fps: '60',
      color: 'red',
    },
    { id: 'b', isEnabled: false, platform: '', label: '', canvasId: 'portrait' },
    { id: 3, isEnabled: true, platform: '', label: '', canvasId: null, colors: ['red'] },
  ]);
  expect(parseDestinations({ error: 'signed out' })).toEqual([]);
});

test.each([
  [
    { serverUrl: 'rtmp://a/live', streamKey: 'k', extra: 1 },
    { serverUrl: 'rtmp://a/live', streamKey: 'k' },
  ],
  [
    { serverUrl: ' rtmp://a/live', streamKey: 'k\n' },
    { serverUrl: 'rtmp://a/live', streamKey: 'k' },
  ],
  [
    { serverUrl: 'Rtmp://a/live/key/', streamKey: 'key' },
    { serverUrl: 'rtmp://a/live', streamKey: 'key' },
  ],
  [
    { serverUrl: 'rtmp://a/app/{stream_key}', streamKey: 'key' },
    { serverUrl: 'rtmp://a/app', streamKey: 'key' },
  ],
  [
    { serverUrl: 'rtmp://a/live', streamKey: 'live' },
    { serverUrl: 'rtmp://a/live', streamKey: 'live' },
  ],
  [{ serverUrl: 'rtmp://a/live', streamKey: ' ' }, null],
  [{ serverUrl: 'rtmp://a/live' }, null],
  [{ serverUrl: 5, streamKey: 'k' }, null],
  [null, null],
])('the key answer %j gives %j', (answer, key) => {
  expect(parseDestinationKey(answer)).toEqual(key);
});
