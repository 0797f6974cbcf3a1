import { expect, test } from 'vitest';
import { looksLikeFfmpegError, readFfmpegLine } from './ffmpeg-progress.ts';

test.each([
  ['out_time=00:01:02.345678', { time: '00:01:02' }],
  ['bitrate= 500.1kbits/s', { bitrate: '500.1' }],
  ['fps=29.97', { fps: '30' }],
  ['speed=1.01x', { speed: '1.01' }],
  ['speed=   1x', { speed: '1' }],
  ['total_size=123456', { bytes: 123456 }],
  ['drop_frames=7', { drops: 7 }],
  ['progress=end', { at: 1000 }],
  ['fps=0.00', {}],
  ['out_time=N/A', {}],
  ['bitrate=N/A', {}],
  ['total_size=N/A', {}],
  ['speed=N/A', {}],
  ['frame=12', {}],
])('the figure in %j', (line, figures) => {
  expect(readFfmpegLine(line, 1000)).toEqual({ kind: 'progress', figures });
});

test('the description of the input tells the size and the rates of a copied stream', () => {
  const video =
    'Stream #0:0: Video: h264 (High), yuv420p(tv), 1920x1080 [SAR 1:1 DAR 16:9], 6000 kb/s, 59.94 fps, 1k tbn';
  const figures = { sourceWidth: 1920, sourceHeight: 1080, sourceBitrateKbps: 6000, fps: '60' };
  expect(readFfmpegLine(video, 1000)).toEqual({ kind: 'log', figures });
  const audio = 'Stream #0:1: Audio: aac (LC), 48000 Hz, stereo, fltp, 160 kb/s';
  expect(readFfmpegLine(audio, 1000)).toEqual({ kind: 'log', figures: {} });
});

test.each([
  ['rtmp://a.example/app/***: Connection refused', true],
  ['Conversion FAILED!', true],
  ['Read timed out', true],
  ['Press [q] to stop, or fail with an error', false],
  ['[flv @ 0x55] Failed to update header with correct filesize.', false],
  ['[h264 @ 0x55880c9d84c0] decode_slice_header error', false],
  ['0 errors', false],
  ['', false],
])('whether %j is an error', (line, isError) => {
  expect(looksLikeFfmpegError(line)).toBe(isError);
});
