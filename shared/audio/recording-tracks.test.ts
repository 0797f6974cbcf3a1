import { expect, test } from 'vitest';
import { assignTracks } from './audio-matrix.ts';
import { computeRecordingTracks } from './recording-tracks.ts';

const sources = [{ name: 'Mic' }, ' Music ', 'Mic', { name: '' }, 5];

test('the recording leaves the music source out, and the stream keeps every source', () => {
  expect(computeRecordingTracks({ splitEnabled: true, musicSourceName: ' Music', sources })).toEqual({
    splitEnabled: true,
    applies: true,
    streamTrack: 1,
    recTrack: 2,
    musicSourceName: 'Music',
    assignments: [assignTracks('Mic', 0b11), assignTracks('Music', 0b01)],
  });
});

test.each([
  [
    { splitEnabled: false, musicSourceName: 'Music', sources },
    { splitEnabled: false, musicSourceName: 'Music' },
  ],
  [
    { splitEnabled: true, musicSourceName: 'music', sources },
    { splitEnabled: true, musicSourceName: 'music' },
  ],
  [
    { splitEnabled: true, musicSourceName: '  ', sources },
    { splitEnabled: true, musicSourceName: '' },
  ],
  [
    { splitEnabled: true, musicSourceName: 'Music' },
    { splitEnabled: true, musicSourceName: 'Music' },
  ],
  [undefined, { splitEnabled: false, musicSourceName: '' }],
])('%j changes no tracks', (wish, plan) => {
  expect(computeRecordingTracks(wish)).toEqual({
    ...plan,
    applies: false,
    streamTrack: 1,
    recTrack: 1,
    assignments: [],
  });
});
