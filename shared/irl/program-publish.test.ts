/*
 * Feeds tagged pictures and sound to `ProgramPublish` and compares what each publish received. A
 * fake publisher turns every message into a short text such as `key@2000` and adds `end` when it
 * is stopped. Each publish has its own list, which joins `publishes` at `startPush`, so the lists
 * stand in the order in which the streams began.
 */
import { expect, test } from 'vitest';
import type { FlvTag } from './flv.ts';
import { ProgramPublish } from './program-publish.ts';
import { SOUND_HEADER, body, frame, keyframe, sound, tag, videoHeader } from './testing/tags.ts';

/**
 * The upper half of the first byte is the sound format, where 2 means MP3. MP3 has no header of
 * its own.
 */
const mp3 = (timestamp: number) => tag('audio', timestamp, body([0x2f]));

function createProgram() {
  const publishes: string[][] = [];
  const program = new ProgramPublish(() => {
    const sent: string[] = [];
    return {
      startPush: () => void publishes.push(sent),
      pushVideo: ([type, packet], at) =>
        void sent.push(`${packet === 0 ? 'header' : type === 0x17 ? 'key' : 'frame'}@${at}`),
      pushAudio: ([format, packet], at) =>
        void sent.push(`${format === 0x2f ? 'mp3' : packet === 0 ? 'aac-header' : 'aac'}@${at}`),
      stop: () => void sent.push('end'),
    };
  });
  return { publishes, send: (...tags: readonly FlvTag[]) => tags.forEach((each) => program.send(each)) };
}

test('sound of another codec begins a new publish at a key frame, with the headers that a decoder needs', () => {
  const { publishes, send } = createProgram();
  send(tag('video', 0, videoHeader(1280, 720)), tag('audio', 0, SOUND_HEADER));
  send(keyframe(0), sound(10), mp3(20), keyframe(2000), mp3(2010), frame(2020), keyframe(4000));
  // The key frame at 2000 follows both codecs and changes nothing. The one at 4000 follows MP3
  // alone and begins a new publish, and the one at 8000 does the same for AAC.
  send(mp3(4010), keyframe(6000), tag('audio', 6010, SOUND_HEADER), keyframe(8000));
  expect(publishes).toEqual([
    ['header@0', 'aac-header@0', 'key@0', 'aac@10', 'mp3@20', 'key@2000', 'mp3@2010', 'frame@2020', 'end'],
    ['header@4000', 'key@4000', 'mp3@4010', 'key@6000', 'aac-header@6010', 'end'],
    ['header@8000', 'aac-header@8000', 'key@8000'],
  ]);
});

test.each([
  ['a little later than its picture belongs to the same publish', 2000, ['header@0']],
  ['when readers already take the publish for silent begins a new one, once', 9000, ['header@0', 'header@10000']],
])('sound that comes %s', (_when, soundAt, firstOfEach) => {
  const { publishes, send } = createProgram();
  send(tag('video', 0, videoHeader(1280, 720)), keyframe(0), frame(1000));
  send(tag('audio', soundAt, SOUND_HEADER), sound(soundAt), keyframe(10_000), sound(10_010));
  // No sound comes between 20000 and 30000. Silence keeps the known codec, so its return begins no
  // further publish.
  send(keyframe(20_000), keyframe(30_000), sound(30_010), keyframe(40_000));
  expect(publishes.map(([first]) => first)).toEqual(firstOfEach);
});
