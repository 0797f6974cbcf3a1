import { expect, test } from 'vitest';
import { buildRenditionArgs } from './transcode-args.ts';

test.each([
  [{ width: 640, height: 360, bitrateKbps: 1500 }, 'scale=640:360', '1500k'],
  [{ width: 640.5, height: 0, bitrateKbps: 0 }, 'scale=1280:720', undefined],
  [{ width: NaN, height: -2, bitrateKbps: null }, 'scale=1280:720', undefined],
])('a copy of %j gets the filter %s and the bitrate %s', (size, scale, bitrate) => {
  const args = buildRenditionArgs({ ...size, masterUrl: 'in', codec: 'h264', outUrl: 'out' });
  const valueOf = (option: string) => (args.includes(option) ? args[args.indexOf(option) + 1] : undefined);
  expect([valueOf('-vf'), valueOf('-b:v')]).toEqual([scale, bitrate]);
});
