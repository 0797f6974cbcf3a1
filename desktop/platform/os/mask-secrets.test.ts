import { expect, test } from 'vitest';
import { maskSecrets, maskServer } from './mask-secrets.ts';

const KEY = 'live_77_aB+c/d?auth=Tok en';

test.each([
  ['on its own', `Server error: no stream ${KEY}.`, 'Server error: no stream ***.'],
  [
    'in an address',
    `Output #0, flv, to 'rtmp://a.example/app/${KEY}':`,
    "Output #0, flv, to 'rtmp://a.example/app/***':",
  ],
  [
    'with more letters behind it',
    `rtsp://pod.example:8554/live/${KEY}mt: refused`,
    'rtsp://pod.example:8554/live/***: refused',
  ],
  ['when it is percent-encoded', `key=${encodeURIComponent(KEY)}&x=1`, 'key=***&x=1'],
  ['when only a part of it is encoded', encodeURI(KEY).toLowerCase(), '***'],
  ['when a server repeats it without its query', 'live_77_aB+c/d is taken', '***/d is taken'],
])('masks a known key %s', (_, text, masked) => {
  expect(maskSecrets(text, [KEY])).toBe(masked);
});

test.each([
  ['rtmp://a.example:1935/app/sk_1?x=2: Connection refused', 'rtmp://a.example:1935/app/***: Connection refused'],
  ['rtmps://me:word@a.example/app/inst/sk_1', 'rtmps://***@a.example/app/***'],
  ["'srt://a.example:9000?streamid=sk_1&passphrase=word'", "'srt://a.example:9000/***'"],
  ['two: rtmp://a/b/c rtmp://d/e/f', 'two: rtmp://a/b/*** rtmp://d/e/***'],
  ['rtmp://a.example/app', 'rtmp://a.example/app'],
  ['rtmp://127.0.0.1:1935/mixed/1-1280x720', 'rtmp://127.0.0.1:1935/mixed/1-1280x720'],
  ['rtmp://127.0.0.1:1935/mixed/1-2?by=word: Refused', 'rtmp://127.0.0.1:1935/mixed/1-2: Refused'],
  ['rtmp://localhost/live/rerududi', 'rtmp://localhost/live/rerududi'],
  ['rtmp://127.0.0.1:1935/live/rerududi-1', 'rtmp://127.0.0.1:1935/live/***'],
  ['rtmp://127.0.0.1.a.example/mixed/sk_1', 'rtmp://127.0.0.1.a.example/mixed/***'],
])('shows the address %s without its secrets', (text, masked) => {
  expect(maskSecrets(text)).toBe(masked);
});

test('a short key is masked only where it stands alone, not in figures and words', () => {
  const lines = ['total_size=1', 'Stream #0:1: Video: h264, 10 kb/s', 'speed=1.01x', "no stream '1'"];
  expect(lines.map((line) => maskSecrets(line, ['1']))).toEqual([...lines.slice(0, 3), "no stream '***'"]);
});

test.each([
  ['live_77_aBcDeF', '***'],
  ['a.example/app/live_77_aBcDeF', '***'],
  ['rtmps://a.example/live_77_aBcDeF', 'rtmps://a.example/***'],
  ['https://a.example/live_77_aBcDeF', 'https://a.example/***'],
  ['rtmp://a.example/app', 'rtmp://a.example/app'],
  ['auto', 'auto'],
])('shows the server %s without a key that was entered there', (server, shown) => {
  expect(maskServer(server, ['live_77_aBcDeF'])).toBe(shown);
});
