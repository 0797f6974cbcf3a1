import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { beforeAll, expect, test } from 'vitest';
import { ffmpegPath } from '#platform/os/ffmpeg-path.ts';
import { probe } from '../../../test/support/media.ts';
import { temporaryFolder } from '../../../test/support/temporary-folder.ts';
import { buildRenditionArgs } from './transcode-args.ts';

/** Far more than it takes, for when the machine is busy. */
const PATIENCE_MS = 30_000;
const run = (args: string[]) =>
  promisify(execFile)(ffmpegPath(), args, { timeout: PATIENCE_MS, killSignal: 'SIGKILL' });
const folder = temporaryFolder();
const masterUrl = join(folder, 'master.flv');

beforeAll(async () => {
  const picture = ['-f', 'lavfi', '-i', 'testsrc2=size=256x144:rate=30:duration=1'];
  const tone = ['-f', 'lavfi', '-i', 'sine=sample_rate=48000:duration=1'];
  await run(['-v', 'error', ...picture, ...tone, '-pix_fmt', 'yuv420p', '-c:a', 'aac', masterUrl]);
}, PATIENCE_MS);

test.each([
  // FLV takes the newer codecs from ffmpeg 6.1 on, so these are written to Matroska here.
  { codec: 'hevc', format: 'matroska' },
  { codec: 'AV1', format: 'matroska' },
  { codec: 'H264', format: 'flv' },
])(
  'ffmpeg encodes a smaller copy in $codec and leaves the sound alone',
  async ({ codec, format }) => {
    const outUrl = join(folder, codec);
    const args = buildRenditionArgs({ masterUrl, width: 128, height: 72, codec, bitrateKbps: 200, outUrl });
    await run(args.map((arg) => (arg === 'flv' ? format : arg)));
    expect(await probe(outUrl)).toMatchObject({
      video: [{ codec: codec.toLowerCase(), width: 128, height: 72 }],
      audio: [{ codec: 'aac', sampleRate: 48_000 }],
    });
  },
  PATIENCE_MS,
);

test.each([
  [{ width: 640, height: 360, bitrateKbps: 1500 }, 'scale=640:360', '1500k'],
  [{ width: 640.5, height: 0, bitrateKbps: 0 }, 'scale=1280:720', undefined],
  [{ width: NaN, height: -2, bitrateKbps: null }, 'scale=1280:720', undefined],
])('%j gives %s at %s', (size, scale, bitrate) => {
  const args = buildRenditionArgs({ ...size, masterUrl: 'in', codec: 'h264', outUrl: 'out' });
  const valueOf = (option: string) => (args.includes(option) ? args[args.indexOf(option) + 1] : undefined);
  expect([valueOf('-vf'), valueOf('-b:v')]).toEqual([scale, bitrate]);
});
