import { expect, test } from 'vitest';
import {
  buildPreviewTranscodeArgs,
  flvUrlForSource,
  previewFlvUrlForSource,
  previewPublishUrl,
  previewSessionKey,
} from './preview-flv.ts';

test.each([
  ['/mixed/3', 'mixed/3', '3'],
  [' /mixed/3/ ', 'mixed/3', '3'],
  ['rtmp://127.0.0.1:1935/mixed/3?a=/b/c', 'mixed/3', '3'],
  ['RTMPS://host/live/rerududi?x#y', 'live/rerududi', 'rerududi'],
])('%s is played at its own address and as a light copy', (sourcePathOrUrl, path, key) => {
  const source = { sourcePathOrUrl, flvPort: 8001 };
  expect(flvUrlForSource(source)).toBe(`http://127.0.0.1:8001/${path}.flv`);
  expect(previewFlvUrlForSource(source)).toBe(`http://127.0.0.1:8001/preview/${key}.flv`);
  expect(previewPublishUrl({ sourcePathOrUrl, rtmpPort: 0.5 })).toBe(`rtmp://127.0.0.1:1935/preview/${key}`);
});

test.each([null, undefined, ' ', '/live', 'rtmp://host', 'rtmp://host/live/'])('%j is no stream', (sourcePathOrUrl) => {
  const source = { sourcePathOrUrl, flvPort: 8001 };
  expect([previewSessionKey(sourcePathOrUrl), flvUrlForSource(source), previewFlvUrlForSource(source)]).toEqual([
    null,
    null,
    null,
  ]);
  expect(previewPublishUrl(source)).toBeNull();
});

test.each([0, -1, 80.5, NaN])('nothing is played at port %d', (flvPort) => {
  expect(flvUrlForSource({ sourcePathOrUrl: '/mixed/3', flvPort })).toBeNull();
});

test('the light copy is small, silent and quick to join', () => {
  const urls = { sourceUrl: 'rtmp://in', publishUrl: 'rtmp://out' };
  expect(buildPreviewTranscodeArgs(urls).join(' ')).toBe(
    '-hide_banner -loglevel error -nostats -hwaccel auto -i rtmp://in -vf scale=854:-2 -r 24 -c:v libx264 ' +
      '-preset veryfast -tune zerolatency -b:v 1000k -maxrate 1000k -bufsize 2000k -pix_fmt yuv420p -g 24 -an ' +
      '-f flv rtmp://out',
  );
  const other = { width: 640, fps: 30, bitrateK: 600, preset: 'fast', hwaccel: false, audio: true };
  expect(buildPreviewTranscodeArgs({ ...urls, ...other }).join(' ')).toBe(
    '-hide_banner -loglevel error -nostats -i rtmp://in -vf scale=640:-2 -r 30 -c:v libx264 -preset fast ' +
      '-tune zerolatency -b:v 600k -maxrate 600k -bufsize 1200k -pix_fmt yuv420p -g 30 -c:a aac -b:a 64k -ar 44100 ' +
      '-f flv rtmp://out',
  );
});
