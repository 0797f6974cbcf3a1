import { expect, test } from 'vitest';
import { computePipelineDrift, splitPublishUrl, type Pipeline } from './drift.ts';

test.each([
  ['rtmp://127.0.0.1:1935/irl/A', 'rtmp://127.0.0.1:1935/irl', 'A'],
  ['rtmp://a.example/A?x=1#y', 'rtmp://a.example', 'A'],
  ['rtmp://a.example/irl/A/', 'rtmp://a.example/irl/A', ''],
])('OBS gets the address %s as the server %s and the key "%s"', (url, server, key) => {
  expect(splitPublishUrl(url)).toEqual({ server, key });
});

const streamTarget = { server: 'rtmp://127.0.0.1:1935/irl', key: 'A' };
const videoTarget = { width: 1920, height: 1080, fps: 60 };
const AS_WANTED = { server: 'RTMP://127.0.0.1:1935/irl/ ', key: 'A' };

test.each<[string, Pipeline, string[]]>([
  ['no wanted settings', { stream: { key: 'b' }, video: { width: 1 } }, []],
  ['another letter case and a slash in the server', { stream: AS_WANTED, streamTarget }, []],
  ['another letter case in the key', { stream: { ...AS_WANTED, key: 'a' }, streamTarget }, ['stream.key']],
  [
    'another service',
    {
      stream: { streamServiceType: 'rtmp_common', streamServiceSettings: { ...AS_WANTED, server: 'auto' } },
      streamTarget,
    },
    ['stream.streamServiceType', 'stream.server'],
  ],
  ['a stream that cannot be read', { streamTarget }, ['stream.server', 'stream.key']],
  [
    'a rate of 59.94',
    { video: { outputWidth: 1920, outputHeight: 1080, fpsNumerator: 60_000, fpsDenominator: 1001 }, videoTarget },
    [],
  ],
  [
    'a size that OBS has rounded',
    { video: { width: 852, height: 480, fps: 60 }, videoTarget: { width: 854, height: 480, fps: 60 } },
    [],
  ],
  [
    'a picture of another size',
    { video: { width: 1280, height: 720 }, videoTarget },
    ['video.width', 'video.height', 'video.fps'],
  ],
])('finds the changed settings of an OBS with %s', (_, pipeline, reasons) => {
  expect(computePipelineDrift(pipeline)).toMatchObject({ drift: reasons.length > 0, reasons });
});
