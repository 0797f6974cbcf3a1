import { expect, test } from 'vitest';
import {
  assignTracks,
  compileAudioMatrix,
  compileObsVodSplit,
  obsTrackAssignmentsToInputTracks,
  parseAudioMatrix,
} from './audio-matrix.ts';

const buses = ['game', 'mic', 'music'];
const outputs = ['dest:d2', 'vod', 'dest:d1'];
const without = (outputRef: string, ...busIds: string[]) =>
  busIds.map((busId) => ({ busId, outputRef, included: false }));
const noMusic = [...without('vod', 'music'), ...without('dest:d1', 'music')];

test.each([
  {
    why: 'equal mixes share a track',
    cells: noMusic,
    bits: { game: 0b11, mic: 0b11, music: 0b01 },
    tracks: { d1: 1, d2: 0 },
  },
  {
    why: 'a third mix takes a third track',
    cells: [...noMusic, ...without('dest:d2', 'mic')],
    bits: { game: 0b111, mic: 0b011, music: 0b101 },
    tracks: { d1: 1, d2: 2 },
  },
  {
    why: 'only an exact false of a known bus takes it out',
    cells: [
      { busId: 'mic', outputRef: 'vod' },
      { busId: 'mic', outputRef: 'vod', included: 0 },
      ...without('vod', 'x'),
      5,
    ],
    bits: { game: 0b1, mic: 0b1, music: 0b1 },
    tracks: { d1: 0, d2: 0 },
  },
])('$why, whatever the order of the lists', ({ cells, bits, tracks }) => {
  const inOrder = compileAudioMatrix(buses, outputs, cells);
  const reversed = compileAudioMatrix(
    [...buses, 'mic'].reverse(),
    [...outputs, 'vod', { id: 'dest:d3' }].reverse(),
    [...cells].reverse(),
  );
  for (const { obsTrackAssignments, destAudioPlans } of [inOrder, reversed]) {
    expect([...obsTrackAssignments]).toEqual(Object.entries(bits));
    expect([...destAudioPlans].map(([id, { trackIndex }]) => [id, trackIndex])).toEqual(Object.entries(tracks));
  }
});

test('with more mixes than OBS has tracks, the six tracks still have the right buses', () => {
  const many = Array.from({ length: 40 }, (_, index) => `bus${10 + index}`);
  const cells = many.flatMap((bus) => without(`dest:${bus}`, bus));
  const { obsTrackAssignments, destAudioPlans } = compileAudioMatrix(
    many,
    many.map((bus) => `dest:${bus}`),
    cells,
  );
  expect(destAudioPlans.get('bus15')).toEqual({ trackIndex: 6, reencode: false, codec: 'copy' });
  // Track 1 is the mix of all sources, and tracks 2 to 6 are the mixes without source 10, 11, 12, 13 or 14. No track is
  // left for a mix without source 49, so source 49 is on all six.
  const [first, ...others] = obsTrackAssignmentsToInputTracks(many, obsTrackAssignments);
  expect(first?.inputAudioTracks).toEqual({ 1: true, 2: false, 3: true, 4: true, 5: true, 6: true });
  expect(others.at(-1)?.inputAudioTracks).toEqual({ 1: true, 2: true, 3: true, 4: true, 5: true, 6: true });
});

test('each bus goes to OBS under its name, and a bus without a track is left out', () => {
  const named = [{ id: 'a', name: 'Mic/Aux' }, { id: 'b' }, 'c'];
  const assignments = new Map([
    ['a', 2],
    ['b', 1],
    ['c', 0],
  ]);
  expect(obsTrackAssignmentsToInputTracks(named, assignments)).toEqual([
    { name: 'Mic/Aux', inputAudioTracks: { 1: false, 2: true, 3: false, 4: false, 5: false, 6: false } },
    { name: 'b', inputAudioTracks: { 1: true, 2: false, 3: false, 4: false, 5: false, 6: false } },
  ]);
});

test('the recording takes the track of its own mix', () => {
  expect(compileObsVodSplit(buses, outputs, noMusic)).toEqual({
    inputTracks: [assignTracks('game', 0b11), assignTracks('mic', 0b11), assignTracks('music', 0b01)],
    recTracksMask: 0b10,
    streamTrack: 1,
    applies: true,
  });
});

test.each([
  ['nothing is taken out of it', buses, outputs, [], { recTracksMask: 1, applies: true }],
  ['all is taken out of it', buses, outputs, without('vod', ...buses), { recTracksMask: 1, applies: true }],
  ['it is no output', buses, ['dest:d1'], noMusic, { inputTracks: [], recTracksMask: 0, applies: false }],
  ['there are no buses', [{ id: '' }], outputs, noMusic, { inputTracks: [], recTracksMask: 0, applies: false }],
  ['there is no matrix', null, undefined, 'x', { inputTracks: [], recTracksMask: 0, applies: false }],
])('the recording when %s', (_, someBuses, someOutputs, cells, split) => {
  expect(compileObsVodSplit(someBuses, someOutputs, cells)).toMatchObject({ ...split, streamTrack: 1 });
});

test('unreadable parts of the service’s matrix are left out', () => {
  expect(
    parseAudioMatrix({
      buses: ['mic', { id: 'm', name: 'Music' }, { name: 'no id' }, 5],
      cells: [{ busId: 'm', outputRef: 'vod', included: false }, { busId: 'm' }],
      destinations: [{ id: 4, platform: 'kick' }, {}],
    }),
  ).toEqual({
    buses: [
      { id: 'mic', name: 'mic' },
      { id: 'm', name: 'Music' },
    ],
    cells: [{ busId: 'm', outputRef: 'vod', included: false }],
    destinations: [{ id: 4 }],
  });
  expect(parseAudioMatrix({ buses: [], cells: [] })).toBeNull();
  expect(parseAudioMatrix(null)).toBeNull();
});
