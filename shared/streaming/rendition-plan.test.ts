import { expect, test } from 'vitest';
import { defaultBitrateKbps, renditionPlan } from './rendition-plan.ts';

const fullHd = { width: 1920, height: 1080 };
const shared = (destinations: unknown, canvas?: Parameters<typeof renditionPlan>[2]) =>
  renditionPlan(destinations, undefined, canvas).renditions.map(({ key, destinationIds, bitrateKbps, isMaster }) => [
    isMaster ? `master ${key}` : key,
    destinationIds,
    bitrateKbps,
  ]);

test('destinations that want the same smaller picture share one encode, and there is always a master', () => {
  const plan = renditionPlan([
    { id: 1, resolution: '1280x720' },
    { destinationId: 2, id: 'x', resolution: '1280 X 720' },
    { resolution: '1280x720' },
  ]);
  expect(plan).toEqual({
    canvasResolution: fullHd,
    canvasFps: 30,
    renditions: [
      {
        key: '1920x1080',
        ...fullHd,
        codec: 'h264',
        fps: 30,
        audioTrack: 0,
        bitrateKbps: null,
        isMaster: true,
        destinationIds: [],
      },
      {
        key: '1280x720',
        width: 1280,
        height: 720,
        codec: 'h264',
        fps: 30,
        audioTrack: 0,
        bitrateKbps: 3500,
        bitrateDefaulted: true,
        isMaster: false,
        destinationIds: [1, 2],
      },
    ],
  });
});

test.each([
  ['no destinations', [], undefined, [['master 1920x1080', [], null]]],
  ['no list', 'nonsense', undefined, [['master 1920x1080', [], null]]],
  [
    'all destinations follow the canvas',
    [{ id: 1 }, { id: 2, resolution: null }, 5],
    undefined,
    [['master 1920x1080', [1, 2], null]],
  ],
  [
    'the largest wish is the canvas',
    [{ id: 1, resolution: '2560x1440' }, { id: 2 }],
    undefined,
    [['master 2560x1440', [1, 2], null]],
  ],
  [
    'a destination that wants more than the given canvas gets the canvas',
    [{ id: 1, resolution: '2560x1440' }],
    fullHd,
    [['master 1920x1080', [1], null]],
  ],
  ['a canvas without a height is ignored', [{ id: 1 }], { width: 1280 }, [['master 1920x1080', [1], null]]],
  [
    'a canvas is rounded to whole pixels',
    [{ id: 1 }],
    { width: 1280.4, height: 720.6 },
    [['master 1280x721', [1], null]],
  ],
])('%s', (_, destinations, canvas, renditions) => {
  expect(shared(destinations, canvas)).toEqual(renditions);
});

test.each([
  [{ videoCodec: 'hevc' }, '1920x1080-hevc', 6000],
  [{ videoCodec: '', video_codec: 'av1' }, '1920x1080-av1', 6000],
  [{ video_codec: 'H264' }, '1920x1080-H264', 6000],
  [{ fps: 60 }, '1920x1080p60', 9000],
  [{ fps: '60', resolution: '1280x720', videoCodec: 'hevc' }, '1280x720-hevcp60', 5300],
  [{ audioPlan: { trackIndex: 2 } }, '1920x1080-a2', 6000],
  [{ resolution: '960x1080', bitrate_kbps: 0 }, '960x1080', 0],
  [{ resolution: '960x1080', bitrateKbps: 'lots' }, '960x1080', 6000],
  [{ fps: 45 }, 'master 1920x1080', null],
  [{ fps: { toString: 1 } }, 'master 1920x1080', null],
  [{ fps: 'fast', audioPlan: { trackIndex: 0.5 } }, 'master 1920x1080', null],
  [{ bitrateKbps: 8000 }, 'master 1920x1080', 8000],
])('the wish %j gives %s at %j kbit/s', (wish, key, bitrateKbps) => {
  expect(shared([{ id: 1, ...wish }], fullHd)).toContainEqual([key, [1], bitrateKbps]);
});

test('the first declared bitrate of a group holds for the whole group', () => {
  const plan = renditionPlan([
    { id: 1, resolution: '1280x720' },
    { id: 2, resolution: '1280x720', bitrateKbps: 4000 },
    { id: 3, resolution: '1280x720', bitrateKbps: 2000 },
  ]);
  expect(plan.renditions[1]).toMatchObject({ bitrateKbps: 4000, destinationIds: [1, 2, 3] });
  expect(plan.renditions[1]).not.toHaveProperty('bitrateDefaulted');
});

test.each([
  [1920, 30, 9000],
  [1440, 60, 13500],
  [1439, 60, 9000],
  [720, 60, 5300],
  [719, 60, 2300],
  [720, NaN, 3500],
  [NaN, 30, 1500],
])('%d lines at %d fps get %d kbit/s', (height, fps, kbps) => {
  expect(defaultBitrateKbps(height, fps)).toBe(kbps);
});
