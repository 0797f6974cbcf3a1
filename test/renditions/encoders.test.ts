/*
 * Runs the app's ffmpeg arguments for smaller copies on a real ffmpeg, once for each codec. A
 * master file of one second is made first and is the input for the three cases. Each result must
 * have the new size and codec, with the sound still AAC at 48 kHz.
 */
import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { beforeAll, expect, test } from 'vitest';
import { ffmpegPath } from '#platform/os/ffmpeg-path.ts';
import { buildRenditionArgs } from '../../desktop/media/fan-out/transcode-args.ts';
import { probe } from '../support/media.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';

/**
 * Rejects when ffmpeg fails. One that hangs is killed after 30 s, so it can't block the test run.
 */
const run = (args: string[]) => promisify(execFile)(ffmpegPath(), args, { timeout: 30_000, killSignal: 'SIGKILL' });
const folder = temporaryFolder();
const masterUrl = join(folder, 'master.flv');

beforeAll(async () => {
  const picture = ['-f', 'lavfi', '-i', 'testsrc2=size=256x144:rate=30:duration=1'];
  const tone = ['-f', 'lavfi', '-i', 'sine=sample_rate=48000:duration=1'];
  await run(['-v', 'error', ...picture, ...tone, '-pix_fmt', 'yuv420p', '-c:a', 'aac', masterUrl]);
});

test.each([
  // ffmpeg before version 6.1 can't write HEVC and AV1 to FLV.
  { codec: 'hevc', format: 'matroska' },
  { codec: 'AV1', format: 'matroska' },
  { codec: 'H264', format: 'flv' },
])("ffmpeg encodes a smaller picture in $codec and doesn't change the sound", async ({ codec, format }) => {
  const outUrl = join(folder, codec);
  const args = buildRenditionArgs({ masterUrl, width: 128, height: 72, codec, bitrateKbps: 200, outUrl });
  // Replaces just the arguments that are exactly `flv`. The path of the master merely ends in
  // these letters and stays as it is.
  await run(args.map((arg) => (arg === 'flv' ? format : arg)));
  // ffprobe names codecs in lower case, so `AV1` has to come back as `av1`.
  expect(await probe(outUrl)).toMatchObject({
    video: [{ codec: codec.toLowerCase(), width: 128, height: 72 }],
    audio: [{ codec: 'aac', sampleRate: 48_000 }],
  });
});
