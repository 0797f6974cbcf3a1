import { expect, test } from 'vitest';
import type { StatusEvent, StreamerNews } from '#protocol/streaming-snapshot.ts';
import { createNotices } from './notices.ts';

const UNSEEN = { title: 'Nobody sees you', afterSec: 10, overSec: 5 };
const NEWS: Readonly<Record<string, StreamerNews>> = {
  'signing in': { ...UNSEEN, text: 'signing in' },
  'signed out': { ...UNSEEN, text: 'signed out' },
  'no internet': { ...UNSEEN, text: 'no internet' },
  'no picture': { title: 'No picture', text: 'no picture', detail: 'in 1:05', afterSec: 10, overSec: 5 },
  'wrong key': { title: 'Nobody sees you on Twitch', text: 'wrong key', afterSec: 15, overSec: 25 },
  late: { title: 'Late', text: 'late', afterSec: 10, overSec: 1000 },
};
/** Then no platform takes the broadcast. */
const DARK = ['signed out', 'no internet', 'the media process crashes'];

/** What is true from a second on. "over" means that the streamer has stopped, and "" that all is well. */
type Evening = Readonly<Record<number, string>>;

test.each<[what: string, evening: Evening, told: string[]]>([
  ['once, in time', { 0: 'no internet' }, ['10: no internet']],
  ['as soon of a trouble whose cause has changed', { 0: 'signing in', 5: 'signed out' }, ['10: signed out']],
  ['nothing of a hiccup', { 0: 'signed out', 8: '' }, []],
  ['nothing of a second hiccup soon after the first', { 0: 'no picture', 9: '', 15: 'no picture', 18: '' }, []],
  ['also the next reason', { 0: 'signed out', 20: 'no internet' }, ['10: signed out', '30: no internet']],
  [
    'once of a reason that is replaced for a moment',
    { 0: 'signed out', 20: 'signing in', 24: 'signed out' },
    ['10: signed out'],
  ],
  [
    'again of another outage, also soon after the first',
    { 0: 'no internet', 12: '', 18: 'no internet', 40: '', 43: 'no internet' },
    ['10: no internet', '28: no internet'],
  ],
  [
    'again of an OBS that crashes again soon after its return',
    { 0: 'no picture', 12: '', 25: 'no picture' },
    ['10: no picture in 1:05', '35: no picture in 1:05'],
  ],
  [
    'once of a platform that takes a wrong key for some seconds again and again',
    { 0: 'wrong key', 8: '', 16: 'wrong key', 28: '', 36: 'wrong key', 60: '', 70: 'wrong key' },
    ['47: wrong key'],
  ],
  [
    'once of a platform that refuses the key before and after an outage',
    { 0: 'wrong key', 35: 'no internet', 80: 'wrong key' },
    ['15: wrong key', '45: no internet'],
  ],
  [
    'once of a platform that refuses the key before and after a crash of the media process',
    { 0: 'wrong key', 35: 'the media process crashes', 60: '', 80: 'wrong key' },
    ['15: wrong key'],
  ],
  [
    'once of a platform that takes a wrong key for some seconds, while no other platform takes anything',
    { 0: 'wrong key', 31: 'no internet', 40: '', 48: 'no internet', 56: '', 64: 'wrong key' },
    ['15: wrong key'],
  ],
  ['once of an upload that is slightly too slow', { 0: 'late', 20: '', 80: 'late' }, ['10: late']],
  [
    'again after the next Go Live',
    { 0: 'no internet', 20: 'over', 25: 'no internet' },
    ['10: no internet', '35: no internet'],
  ],
])('a streamer is told %s', (_what, evening, expected) => {
  const told: string[] = [];
  let second = 0;
  const { hear, look } = createNotices(({ body }) => void told.push(`${second}: ${body}`));
  while (second < 120) {
    const now = evening[second];
    if (now !== undefined) {
      const phase = now === 'over' ? 'ending' : 'on air';
      hear({
        _shadow: { phase, isTaken: !DARK.includes(now), news: NEWS[now] ? [NEWS[now]] : [] },
      } as unknown as StatusEvent);
    }
    second += 1;
    look();
  }
  expect(told).toEqual(expected);
});
