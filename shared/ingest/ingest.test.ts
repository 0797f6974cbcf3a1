import { expect, test } from 'vitest';
import { classifyStreamId } from './stream-id.ts';
import { ingestCaps } from './transport-caps.ts';

test.each([
  ['zorv:key:source', { key: 'key', role: 'source' }],
  ['zorv:key:source:t9', { key: 'key', role: 'source', audioTracks: 9 }],
  [' zorv:key:source:t3\n', { key: 'key', role: 'source', audioTracks: 3 }],
  ['ZORV:key:source', null],
  ['zorv::source', null],
  ['zorv:key:', null],
  ['zorv:key', null],
  ['zorv:key:source:t3:more', null],
  ['zorv:key:source:', null],
  ['zorv:key:source:t0', null],
  ['zorv:key:source:t10', null],
  ['zorv:key:source:T3', null],
  [42, null],
  [null, null],
])('the stream id %j reads as %j', (streamid, parsed) => {
  expect(classifyStreamId(streamid)).toEqual(parsed);
});

test.each([
  ['rtmp', undefined, { multiTrack: false, bonded: false }],
  ['rtmp', { multiTrack: true, bonded: true }, { multiTrack: true, bonded: false }],
  ['srt', { multiTrack: 'no' }, { multiTrack: true, bonded: false }],
  ['srtla', { multiTrack: false }, { multiTrack: false, bonded: true }],
])('the transport %s with %j carries %j', (transport, override, caps) => {
  expect(ingestCaps(transport, override)).toEqual(caps);
});

test.each(['udp', '', 'toString'])('the transport %j is refused', (transport) => {
  expect(() => ingestCaps(transport)).toThrow(`unknown ingest transport: ${transport}`);
});
