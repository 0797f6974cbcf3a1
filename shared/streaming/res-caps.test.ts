import { expect, test } from 'vitest';
import {
  activeIs1440p,
  EXPLICIT_CAP_PLATFORMS,
  filterFor1440p,
  is1440pCapable,
  maxIngestHeight,
  resolutionMismatch,
} from './res-caps.ts';

const canvas1440 = { width: 2560, height: 1440 };

test.each([
  [1440, true],
  ['1440', true],
  [1439, false],
  ['tall', false],
  [undefined, false],
])('a height of %j counts as high resolution: %s', (height, expected) => {
  expect(activeIs1440p(height)).toBe(expected);
});

test('each platform has the largest height that its ingest takes', () => {
  const caps = EXPLICIT_CAP_PLATFORMS.map((platform) => [platform, maxIngestHeight(platform)]);
  expect(Object.fromEntries(caps)).toEqual({
    twitch: 1080,
    youtube: 2160,
    kick: 1080,
    tiktok: 1080,
    custom: Infinity,
  });
  expect(maxIngestHeight('Twitch', { hiResApproved: true })).toBe(1440);
  expect(is1440pCapable('Twitch', true)).toBe(false);
});

test('at 1440p only destinations that can take it stay, and below that all of them stay', () => {
  const destinations = [
    { id: 1, platform: 'youtube' },
    { id: 2, platform: 'twitch' },
    { id: 3, platform: 'twitch', hi_res_approved: true },
    { id: 4, platform: 'twitch', hiResApproved: false, hi_res_approved: true },
    { id: 5, platform: 'kick' },
    { id: 6, platform: 'custom' },
    { id: 7, platform: 'unheard of' },
  ];
  expect(filterFor1440p(destinations, 1440).map(({ id }) => id)).toEqual([1, 3, 6]);
  expect(filterFor1440p(destinations, 1080)).toEqual(destinations);
});

test.each([
  [{ platform: 'youtube' }, 'ok', 2160],
  [{ platform: 'twitch', hiResApproved: true }, 'ok', 1440],
  [{ platform: 'twitch' }, 'mismatch', 1080],
  [{ platform: 'kick', resolution: '1920x1080' }, 'ok-rendition', 1080],
  [{ platform: 'kick', resolution: '2560x1440' }, 'mismatch', 1080],
  // This size is taller than the program, so no such copy can be made, although its shorter side would fit.
  [{ platform: 'kick', resolution: '1080x1920' }, 'mismatch', 1080],
  [{ platform: 'custom' }, 'ok', Infinity],
  [{}, 'ok', Infinity],
  [null, 'ok', Infinity],
])('a 2560x1440 canvas is for %j: %s', (destination, verdict, capHeight) => {
  expect(resolutionMismatch(canvas1440, [destination]).destinations).toMatchObject([{ verdict, capHeight }]);
});

test('the report names the reason and the height that would suit all', () => {
  expect(
    resolutionMismatch(canvas1440, [
      { id: 'y', platform: 'youtube' },
      { destinationId: 'k', platform: 'kick' },
    ]),
  ).toEqual({
    destinations: [
      { id: 'y', platform: 'youtube', verdict: 'ok', capHeight: 2160, reason: null },
      {
        id: 'k',
        platform: 'kick',
        verdict: 'mismatch',
        capHeight: 1080,
        reason: "1440p canvas exceeds kick's 1080p max ingest and no in-cap output is set",
      },
    ],
    hasMismatch: true,
    lowestCommonHeight: 1080,
  });
  const unlimited = { destinations: [{ platform: 'custom' }], hasMismatch: false, lowestCommonHeight: null };
  expect(resolutionMismatch(canvas1440, [{ platform: 'custom' }])).toMatchObject(unlimited);
});

test.each([[{ width: 1080, height: 1920 }], [{ width: 1920 }], [null]])(
  'the canvas %j suits every destination',
  (canvas) => {
    const destinations = [{ platform: 'kick' }, { platform: 'tiktok' }, { platform: 'twitch' }];
    expect(resolutionMismatch(canvas, destinations).hasMismatch).toBe(false);
  },
);
