import { beforeEach, expect, test, vi } from 'vitest';
import type { StatusEvent } from '#protocol/streaming-snapshot.ts';
import { createNotices } from './notices.ts';

beforeEach(() => {
  vi.useFakeTimers();
  return () => void vi.useRealTimers();
});

/** What is true from a second on. "over" means that the streamer has stopped, and "" that all is well. */
type Evening = Readonly<Record<number, string>>;

test.each<[what: string, evening: Evening, told: string[]]>([
  ['once, in time', { 0: 'no platform' }, ['10: no platform']],
  ['as soon of a trouble whose cause has changed', { 0: 'signing in', 5: 'signed out' }, ['10: signed out']],
  ['nothing of a hiccup', { 0: 'signed out', 8: '' }, []],
  ['also the next reason', { 0: 'signed out', 20: 'no platform' }, ['10: signed out', '30: no platform']],
  [
    'once of a reason that is replaced for a moment',
    { 0: 'signed out', 20: 'signing in', 24: 'signed out' },
    ['10: signed out'],
  ],
  ['again of another outage', { 0: 'no internet', 20: '', 45: 'no internet' }, ['10: no internet', '55: no internet']],
  [
    'once of a platform that takes a wrong key for some seconds again and again',
    { 0: 'wrong key', 13: '', 17: 'wrong key', 30: '', 40: 'wrong key', 70: '', 75: 'wrong key' },
    ['10: wrong key'],
  ],
  [
    'again of an OBS that crashes again soon after its return, and stays away',
    { 0: 'no picture', 12: '', 25: 'no picture' },
    ['10: no picture', '115: no picture'],
  ],
  [
    'again after the next Go Live',
    { 0: 'no platform', 20: 'over', 25: 'no platform' },
    ['10: no platform', '35: no platform'],
  ],
])('a streamer is told %s', (_what, evening, expected) => {
  const told: string[] = [];
  const beganAt = Date.now();
  const take = createNotices(({ body }) => void told.push(`${(Date.now() - beganAt) / 1000}: ${body}`));
  for (let second = 0; second < 120; second += 1) {
    const now = evening[second];
    const isOver = now === 'over';
    const news = now && !isOver ? [{ title: '', text: now, afterSec: 10 }] : [];
    if (now !== undefined) take({ _shadow: { phase: isOver ? 'ending' : 'on air', news } } as unknown as StatusEvent);
    vi.advanceTimersByTime(1000);
  }
  expect(told).toEqual(expected);
});
