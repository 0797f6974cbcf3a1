import { expect, test } from 'vitest';
import { deriveRenditionFanout } from './rendition-fanout.ts';

const master = 'rtmp://127.0.0.1:1935/mixed/1';
const canvas1440 = { width: 2560, height: 1440 };

test.each([
  {
    why: 'destinations without a wish for their picture get the program itself, whatever their audio',
    destinations: [{ id: 1 }, { id: 2, audioPlan: { trackIndex: 2, reencode: false, codec: 'copy' } }],
    canvas: null,
    sources: { 1: master, 2: master },
    encodes: [],
  },
  {
    why: 'a 1080p platform gets a smaller copy of a 1440p program',
    destinations: [{ id: 'yt' }, { id: 'kick', resolution: '1920x1080' }],
    canvas: canvas1440,
    sources: { yt: master, kick: `${master}-1920x1080` },
    encodes: [{ key: '1920x1080', width: 1920, height: 1080, codec: 'h264', bitrateKbps: 6000 }],
  },
  {
    why: 'destinations that want the same picture share one encode',
    destinations: [
      { id: 1, resolution: '1280x720' },
      { id: 2, resolution: '1280x720' },
      { id: 3, videoCodec: 'hevc', bitrateKbps: 4000 },
    ],
    canvas: null,
    sources: { 1: `${master}-1280x720`, 2: `${master}-1280x720`, 3: `${master}-1920x1080-hevc` },
    encodes: [
      { key: '1280x720', codec: 'h264', bitrateKbps: 3500, destinationIds: [1, 2] },
      { key: '1920x1080-hevc', codec: 'hevc', bitrateKbps: 4000, destinationIds: [3] },
    ],
  },
])('$why', ({ destinations, canvas, sources, encodes }) => {
  const { sourceByDestId, transcodes } = deriveRenditionFanout(destinations, master, canvas);
  expect(Object.fromEntries(sourceByDestId)).toEqual(sources);
  expect(transcodes).toMatchObject(
    encodes.map((encode) => ({ ...encode, masterUrl: master, outUrl: `${master}-${encode.key}` })),
  );
});

test('a program that is not on RTMP is sent to everyone as it is', () => {
  const { sourceByDestId, transcodes } = deriveRenditionFanout(
    [{ id: 1, resolution: '1280x720' }],
    'udp://127.0.0.1:9000',
  );
  expect([...sourceByDestId]).toEqual([['1', 'udp://127.0.0.1:9000']]);
  expect(transcodes).toEqual([]);
});
