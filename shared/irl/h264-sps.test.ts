import { expect, test } from 'vitest';
import { parseSpsDimensions, parseSpsFrameRate } from './h264-sps.ts';
import { parseAvcConfig } from './flv.ts';
import { bytesOf, golomb, videoHeader } from './testing/tags.ts';

const spsOfSize = (width: number, height: number): Uint8Array => parseAvcConfig(videoHeader(width, height)).sps;

test.each([
  ['1920x1080, high profile', '67640028acd940780227e5c044000003000400000300f03c60c658', 1920, 1080, 30],
  ['1280x720, baseline', '6742c01fd9005005bb0110000003001000000303c0f1832480', 1280, 720, 30],
  ['720x1280, main', '674d401feca05a050d8088000003000800000301e078c18cb0', 720, 1280, 30],
  ['1364x766, cropped on two sides', '67640020acd94056061e7ac044000003000400000300f03c60c658', 1364, 766, 30],
  [
    '1280x720 with colours and a pixel shape',
    '67640020acd9405005bb0e6a020202800001f48000ea60078c18cb',
    1280,
    720,
    60_000 / 1001,
  ],
  ['1920x1080, interlaced', '67640028acd94078044fde0220000003002000000783e2c5b2c0', 1920, 1080, 30],
])('an encoder header of %s', (_name, hex, width, height, fps) => {
  const sps = Buffer.from(hex, 'hex');
  expect(parseSpsDimensions(sps)).toEqual({ width, height });
  expect(parseSpsFrameRate(sps)).toBe(fps);
});

test('scaling lists and the reference offsets of picture order 1 are skipped', () => {
  // The steps -1 and -7 lead from the start value 8 to 7 and then to 0, which ends the list.
  const scalingList = `1 ${golomb(2)} ${golomb(14)}`;
  const chroma = `${golomb(1)} ${golomb(0)} ${golomb(0)} 0 1 ${scalingList} 0000000`;
  const order = `${golomb(1)} 0 ${golomb(0)} ${golomb(3)} ${golomb(2)} ${golomb(5)} ${golomb(6)}`;
  const size = `${golomb(39)} ${golomb(22)} 1 1 0`;
  const sps = bytesOf(`01100111 01100100 00000000 00011111 1 ${chroma} 1 ${order} ${golomb(1)} 0 ${size} 1`);
  expect(parseSpsDimensions(sps)).toEqual({ width: 640, height: 368 });
});

test('a 3 that an encoder has inserted after two zeros is no data', () => {
  const size = `${golomb(39)} ${golomb(22)} 1 1 0`;
  const sps = bytesOf(`01100111 01000010 00000000 00000000 00000011 ${golomb(63)} 1 ${golomb(2)} 1 0 ${size} 1`);
  expect(parseSpsDimensions(sps)).toEqual({ width: 640, height: 368 });
});

test.each([
  ['the largest size', spsOfSize(8192, 8192), { width: 8192, height: 8192 }],
  ['a side above it', spsOfSize(8194, 720), undefined],
  ['a set that is cut off', spsOfSize(1280, 720).subarray(0, 6), undefined],
  ['three bytes', Uint8Array.of(0x67, 66, 0), undefined],
  ['zeros without end', new Uint8Array(2000), undefined],
  ['nothing', undefined, undefined],
])('%s', (_name, sps, expected) => {
  expect(parseSpsDimensions(sps)).toEqual(expected);
});
