import { beforeEach, expect, test, vi } from 'vitest';
import type { ShadowState, StatusEvent } from '#protocol/streaming-snapshot.ts';
import { createUnseenNews } from './unseen-news.ts';

beforeEach(() => {
  vi.useFakeTimers();
  return () => void vi.useRealTimers();
});

test.each<[what: string, reasons: [atSec: number, string | null][], told: string[]]>([
  ['once, with the reason', [[0, 'no platform']], ['no platform']],
  [
    'the latest reason',
    [
      [0, 'signing in'],
      [5, 'signed out'],
      [20, 'no platform'],
    ],
    ['signed out'],
  ],
  [
    'nothing of a hiccup',
    [
      [0, 'signed out'],
      [8, null],
    ],
    [],
  ],
  [
    'again if nobody sees them later',
    [
      [0, 'no platform'],
      [20, null],
      [30, 'wrong key'],
    ],
    ['no platform', 'wrong key'],
  ],
  [
    'again when the broadcast is over',
    [
      [0, 'only the card'],
      [30, 'it has ended'],
    ],
    ['only the card', 'it has ended'],
  ],
])('a streamer whom nobody sees is told %s', (_what, reasons, expected) => {
  const told: string[] = [];
  const take = createUnseenNews(({ body }) => void told.push(body));
  for (let second = 0; second < 60; second += 1) {
    const unseenBecause = reasons.findLast(([atSec]) => atSec <= second)?.[1] ?? null;
    take({
      _shadow: { phase: unseenBecause === 'it has ended' ? 'none' : 'on air', unseenBecause } as ShadowState,
    } as StatusEvent);
    vi.advanceTimersByTime(1000);
  }
  expect(told).toEqual(expected);
});
