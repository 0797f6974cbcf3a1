import { expect, test } from 'vitest';
import { startSink } from '../../dev/sinks/sink.ts';
import { eventually } from './eventually.ts';
import { watchProcesses } from './left-behind.ts';
import { decode, probe } from './media.ts';
import { temporaryFolder } from './temporary-folder.ts';
import { publishTestPicture } from './test-picture.ts';

test('each frame of the test picture arrives, and its program ends with the test', async () => {
  const leftBehind = watchProcesses();
  const sink = await startSink({ recordTo: temporaryFolder() });
  const picture = publishTestPicture(`rtmp://127.0.0.1:${sink.port}/live/key`);
  await eventually(() => (sink.streams[0]?.keyFrames ?? 0) > 2);
  expect(leftBehind()).toEqual([expect.stringContaining('ffmpeg')]);
  await picture.stop();
  expect(leftBehind()).toEqual([]);
  expect(picture.errors()).toBe('');

  const stream = await eventually(() => (sink.streams[0]?.end ? sink.streams[0] : false));
  await sink.kill();
  expect(stream.end?.how).toBe('unpublished');
  expect(stream.video.longestStepMs).toBeLessThan(40);
  const file = stream.file ?? '';
  expect(await probe(file)).toEqual({
    video: [{ codec: 'h264', width: 320, height: 180, fps: 30 }],
    audio: [{ codec: 'aac', sampleRate: 48000, channels: 1 }],
  });
  const { frames, errors } = await decode(file);
  expect(errors).toEqual([]);
  expect(frames).toEqual(Array.from({ length: stream.video.messages }, (_, index) => index));
});
