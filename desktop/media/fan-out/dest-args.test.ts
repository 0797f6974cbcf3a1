import { expect, test } from 'vitest';
import {
  buildDestArgs,
  buildPodRtspUplinkArgs,
  buildTsHandshake,
  chooseFanoutSource,
  composeRtmpUrl,
  splitRtmpUrl,
} from './dest-args.ts';

const plan = (trackIndex: number) => ({ trackIndex, reencode: false, codec: 'copy' });
const WHOLE = '-c copy -f flv OUT';

test.each([
  ['the flag off', false, plan(2), WHOLE],
  ['no plan', true, undefined, WHOLE],
  ['the full mix', true, plan(0), WHOLE],
  ['a track number that is no whole number', true, plan(1.5), WHOLE],
  ['one track', true, plan(2), '-map 0:v -c:v copy -map 0:a:2 -c:a copy -f flv OUT'],
])('the ffmpeg arguments for a destination with %s', (_, multitrack, audioPlan, expected) => {
  expect(buildDestArgs({ sourceUrl: 'IN', url: 'OUT', audioPlan, multitrack }).join(' ')).toBe(
    `-hide_banner -loglevel info -nostats -progress pipe:2 -i IN ${expected}`,
  );
});

test('the uplink to a pod copies the picture and encodes every track', () => {
  const args = buildPodRtspUplinkArgs({ sourceUrl: 'IN', hostname: 'pod.example', rtspPort: 8554, streamKey: 'sk_1' });
  expect(args.join(' ')).toBe(
    '-hide_banner -loglevel info -nostats -progress pipe:2 -i IN -map 0:v -map 0:a -c:v copy -c:a aac -b:a 160k ' +
      '-f rtsp -rtsp_transport tcp rtsp://pod.example:8554/live/sk_1mt',
  );
});

test.each([
  [0, 2],
  [1, 2],
  [2.5, 2],
  [4, 4],
  [12, 9],
])('%d tracks are declared as %d', (trackCount, declared) => {
  expect(buildTsHandshake({ streamKey: 'sk_1', trackCount })).toBe(`zorv:sk_1:source:t${declared}\n`);
});

const everything = {
  singleTrackUrl: 'single',
  renditionUrl: 'rendition',
  canvasId: 'portrait',
  canvasSources: new Map([['portrait', 'canvas']]),
  multitrack: true,
  multitrackActive: true,
  multicastUrl: 'multicast',
};

test.each([
  ['its rendition before all else', {}, 'rendition'],
  ["its canvas's own source", { renditionUrl: null }, 'canvas'],
  ['all tracks when its canvas has no source', { renditionUrl: null, canvasSources: new Map() }, 'multicast'],
  ['all tracks on the main canvas', { renditionUrl: null, canvasId: 'landscape' }, 'multicast'],
  ['the program with the flag off', { renditionUrl: null, canvasId: null, multitrack: false }, 'single'],
  [
    'the program without a multi-track source',
    { renditionUrl: null, canvasId: null, multitrackActive: false },
    'single',
  ],
])('a destination reads %s', (_, change, source) => {
  expect(chooseFanoutSource({ ...everything, ...change })).toBe(source);
});

test.each([
  ['rtmp://a.example/app//', '//sk_1/', 'rtmp://a.example/app/sk_1/'],
  ['rtmp://a.example/app', 'sk_1?x=/', 'rtmp://a.example/app/sk_1?x=/'],
])('%s and %s are joined by one slash', (serverUrl, streamKey, url) => {
  expect(composeRtmpUrl(serverUrl, streamKey)).toBe(url);
});

test.each([
  ['rtmp://127.0.0.1:1935/mixed/3//', { prefix: 'rtmp://127.0.0.1:1935', path: '/mixed/3' }],
  ['RTMPS://a.example/live', { prefix: 'RTMPS://a.example', path: '/live' }],
  ['/mixed/3', null],
  ['http://a.example/live', null],
  ['rtmp://a.example', null],
  ['', null],
])('%j splits into host and path', (url, parts) => {
  expect(splitRtmpUrl(url)).toEqual(parts);
});
