import { expect, test } from 'vitest';
import { newsFor, type Situation } from './streamer-news.ts';

const SEEN: Situation = {
  phase: 'on air',
  hiddenObs: null,
  endedBecause: null,
  trouble: null,
  refusedBy: [],
  isRefusedByAll: false,
  isTaken: true,
  isLate: false,
  isCardSeen: false,
};
const DUE = { phase: 'due' } as const;
const OVER = { phase: 'none' } as const;

test.each<[situation: string, facts: Partial<Situation>, ...told: RegExp[]]>([
  ['viewers see the broadcast', {}],
  ['one platform refuses its key', { refusedBy: ['Twitch'] }, /^Nobody sees you on Twitch: .*stream key/],
  ['all platforms refuse the key', { refusedBy: ['Twitch'], isRefusedByAll: true }, /^Nobody sees you: No platform/],
  [
    'one platform refuses its key, and the other has yet to take the program',
    { refusedBy: ['Twitch'], isTaken: false },
    /^Nobody sees you: No platform gets/,
  ],
  ['the upload is too slow', { isLate: true }, /^Your viewers see you late: .*Lower your bitrate/],
  ['the cloud studio has gone during the broadcast', { trouble: 'not ready' }, /not ready/],
  ['viewers see the card, because OBS has crashed', { isCardSeen: true }, /No picture/],
  ['viewers see the card after "Stop Streaming"', { phase: 'ended in OBS', isCardSeen: true }],
  [
    'OBS streams, but viewers see the studio',
    { hiddenObs: 'behind the studio' },
    /^Your viewers don't see OBS: .*press Stop/,
  ],
  ['OBS sends HEVC, and viewers see the phone', { hiddenObs: 'other codec' }, /^Your viewers don't see OBS: .*HEVC/],
  ['no platform takes HEVC', { hiddenObs: 'other codec', isRefusedByAll: true }, /^Nobody sees you: OBS sends HEVC/],
  ['a stopped OBS streams, and viewers see the phone', { hiddenObs: 'stopped' }],

  ['no platform is turned on', { ...DUE, trouble: 'Add one' }, /^Nobody sees you: Add one/],
  ['the phone is still in the pocket', DUE],
  [
    'the phone is shown in place of OBS, and neither is on air',
    { ...DUE, hiddenObs: 'behind the phone' },
    /phone's picture/,
  ],

  ['viewers still get the delayed rest, and OBS has connected again', { phase: 'playing out', hiddenObs: 'stopped' }],
  ['OBS has connected again after a Stop', { ...OVER, hiddenObs: 'stopped' }, /Press Go Live/],
  ['the PC was asleep', { ...OVER, endedBecause: 'asleep' }, /asleep/],
  ['the PC was asleep, and OBS is back', { ...OVER, endedBecause: 'asleep', hiddenObs: 'stopped' }, /asleep/],
  ['no source has come back in time', { ...OVER, endedBecause: 'no picture' }, /Press Go Live/],
  ['nobody wants to be seen', { ...OVER, trouble: 'wrong key' }],
])('what the streamer is told when %s', (_situation, facts, ...told) => {
  const news = newsFor({ ...SEEN, ...facts }).map(
    ({ title, text }) => `${title.replace('Vesk.Stream — ', '')}: ${text}`,
  );
  expect(news).toEqual(told.map((words) => expect.stringMatching(words)));
});
