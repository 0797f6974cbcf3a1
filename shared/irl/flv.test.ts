import { describe, expect, test } from 'vitest';
import {
  avcConfigsMatch,
  classifyAudio,
  classifyVideo,
  parseAvcConfig,
  parseFlvFile,
  writeFlvHeader,
  writeFlvTag,
  type FlvTag,
} from './flv.ts';
import { SOUND_HEADER, body, frame, sound, tag, videoHeader } from './testing/tags.ts';

const join = (...parts: Uint8Array[]): Uint8Array => Uint8Array.from(parts.flatMap((part) => [...part]));
const fileOf = (...tags: FlvTag[]): Uint8Array => join(writeFlvHeader(), ...tags.map(writeFlvTag));

test.each([
  { payload: [0x17, 0], codec: 'avc', keyframe: true, sequenceHeader: true },
  { payload: [0x17, 1], codec: 'avc', keyframe: true, sequenceHeader: false },
  { payload: [0x27, 1], codec: 'avc', keyframe: false, sequenceHeader: false },
  { payload: [0x1c, 0], codec: 'id12', keyframe: true, sequenceHeader: false },
  { payload: [0x17], codec: 'avc', keyframe: true, sequenceHeader: false },
  { payload: [], codec: 'id0', keyframe: false, sequenceHeader: false },
])('video $payload is $codec', ({ payload, ...expected }) => {
  expect(classifyVideo(Uint8Array.from(payload))).toEqual(expected);
});

test.each([
  { payload: [0xaf, 0], codec: 'aac', sequenceHeader: true },
  { payload: [0xaf, 1], codec: 'aac', sequenceHeader: false },
  { payload: [0x2f, 0], codec: 'id2', sequenceHeader: false },
])('audio $payload is $codec', ({ payload, ...expected }) => {
  expect(classifyAudio(Uint8Array.from(payload))).toEqual(expected);
});

describe('the decoder configuration', () => {
  test('matches another one only if profile, level and parameter set are the same', () => {
    const config = parseAvcConfig(videoHeader(1280, 720));
    expect(config).toMatchObject({ profile: 66, level: 31 });
    expect(avcConfigsMatch(config, parseAvcConfig(videoHeader(1280, 720)))).toBe(true);
    expect(avcConfigsMatch(config, parseAvcConfig(videoHeader(1920, 1080)))).toBe(false);
    expect(avcConfigsMatch(config, { ...config, level: 40 })).toBe(false);
    expect(avcConfigsMatch(config, undefined)).toBe(false);
  });

  test('of a header that was cut off is refused, or read as far as it goes', () => {
    const header = videoHeader(1280, 720);
    expect(() => parseAvcConfig(header.subarray(0, 12))).toThrow(RangeError);
    expect(parseAvcConfig(header.subarray(0, 15)).sps).toHaveLength(2);
  });
});

describe('a file', () => {
  test('gives back the tags that were written, even those with a time above 24 bits', () => {
    const tags = [
      tag('audio', 0, SOUND_HEADER),
      frame(33),
      sound(0x1000000),
      tag('video', 0x7fffffff, new Uint8Array()),
    ];
    expect(parseFlvFile(fileOf(...tags))).toEqual(tags);
  });

  test('has its times in whole ms from 0', () => {
    const times = [-5, 12.5, Number.NaN].map((time) => parseFlvFile(fileOf(frame(time)))[0]?.timestamp);
    expect(times).toEqual([0, 13, 0]);
  });

  test('is read from where its header says, without script data and without a tag that is cut off', () => {
    const script = writeFlvTag(sound(1));
    script[0] = 18;
    const header = join(writeFlvHeader().subarray(0, 9), Uint8Array.of(1, 2, 3), new Uint8Array(4));
    header[8] = 12;
    const file = join(
      header,
      writeFlvTag(frame(1)),
      script,
      writeFlvTag(sound(2)),
      writeFlvTag(frame(3)).subarray(0, 30),
    );
    expect(parseFlvFile(file)).toEqual([frame(1), sound(2)]);
  });

  test('is read into tags with copies of its bytes', () => {
    const file = Buffer.from(fileOf(frame(1)));
    const [read] = parseFlvFile(file);
    file.fill(0xff);
    expect(read).toEqual(frame(1));
  });

  test.each(['', 'FLV', 'RIFF....AVI '])('that starts with %j is refused', (text) => {
    expect(() => parseFlvFile(Buffer.from(text))).toThrow('not an FLV file');
  });
});

test('a tag that the format can not hold is refused', () => {
  expect(writeFlvTag(tag('video', 0, new Uint8Array(0xffffff)))).toHaveLength(0xffffff + 15);
  expect(() => writeFlvTag(tag('video', 0, new Uint8Array(0x1000000)))).toThrow('exceeds the u24 dataSize field');
  const script = JSON.parse('{"kind":"script","payload":[],"timestamp":0}') as FlvTag;
  expect(() => writeFlvTag(script)).toThrow('writeFlvTag: unsupported kind script');
  expect(() => writeFlvTag({ ...script, kind: 'video' })).toThrow('writeFlvTag: payload must be a Buffer');
  expect(writeFlvTag(tag('audio', 0, body([1], 2)))).toEqual(
    Uint8Array.of(8, 0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 13),
  );
});
