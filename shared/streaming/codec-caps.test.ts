import { expect, test } from 'vitest';
import { allowedCodecs, isCodecAllowed, resolveOutputEncode } from './codec-caps.ts';

test.each([
  ['YouTube', undefined, ['h264', 'hevc', 'av1']],
  ['twitch', undefined, ['h264']],
  ['twitch', { hevcPilot: true }, ['h264', 'hevc']],
  ['kick', { hevcPilot: true }, ['h264']],
  ['custom', undefined, ['h264', 'hevc', 'av1']],
  ['constructor', undefined, ['h264']],
  [null, undefined, ['h264']],
])('the platform %s with %j takes the codecs %j', (platform, options, codecs) => {
  expect(allowedCodecs(platform, options)).toEqual(codecs);
});

test('a codec in another letter case is not allowed', () => {
  expect(isCodecAllowed('kick', 'h264')).toBe(true);
  expect(isCodecAllowed('kick', 'H264')).toBe(false);
});

test('destinations of one canvas share an encode with the first size and bitrate that any of them names', () => {
  const plan = resolveOutputEncode([
    { id: 1, platform: 'kick' },
    { id: 2, platform: 'youtube', canvas_id: 'portrait', video_codec: 'av1' },
    { id: 3, platform: 'twitch', canvas_id: 'landscape', video_codec: '', bitrate_kbps: 0 },
    { id: 4, platform: 'youtube', video_codec: 'h264', resolution: '1280x720', bitrate_kbps: 6000 },
  ]);
  expect(plan).toEqual({
    hasConflict: false,
    canvases: [
      {
        canvasId: 'landscape',
        destinationIds: [1, 3, 4],
        codecs: ['h264'],
        conflict: false,
        encode: { codec: 'h264', resolution: '1280x720', bitrateKbps: 0 },
        unsupported: [],
      },
      {
        canvasId: 'portrait',
        destinationIds: [2],
        codecs: ['av1'],
        conflict: false,
        encode: { codec: 'av1', resolution: null, bitrateKbps: null },
        unsupported: [],
      },
    ],
  });
});

test.each([
  {
    why: 'two codecs on one canvas',
    destinations: [
      { id: 1, platform: 'youtube', video_codec: 'h264' },
      { id: 2, platform: 'youtube', video_codec: 'hevc' },
    ],
    unsupported: [],
  },
  {
    why: 'a codec its own platform refuses',
    destinations: [{ id: 1, platform: 'kick', video_codec: 'av1' }],
    unsupported: [{ destinationId: 1, platform: 'kick', codec: 'av1' }],
  },
  {
    why: 'a codec nobody knows',
    destinations: [{ id: 1, platform: 'custom', video_codec: 'vp9' }],
    unsupported: [{ destinationId: 1, platform: 'custom', codec: 'vp9' }],
  },
])('a canvas is in conflict because of $why', ({ destinations, unsupported }) => {
  expect(resolveOutputEncode(destinations)).toMatchObject({
    hasConflict: true,
    canvases: [{ conflict: true, encode: null, unsupported }],
  });
});

test('no destinations need no encode', () => {
  expect(resolveOutputEncode(null)).toEqual({ canvases: [], hasConflict: false });
});
