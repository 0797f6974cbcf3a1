import { expect, test } from 'vitest';
import type { StatusEvent } from '#protocol/streaming-snapshot.ts';
import { createHeldObsNews } from './held-obs-news.ts';

test.each([
  ["their OBS's broadcast", 'asleep', 'Vesk.Stream — OBS is not on air'],
  ["the studio's broadcast", null, 'Vesk.Stream — You are not on air'],
])('the streamer is told once that %s has ended while the PC was asleep', (_whose, obsHeldBecause, title) => {
  const told: unknown[] = [];
  const take = createHeldObsNews((news) => void told.push(news));
  for (const reason of ['studio-ended', 'ended-asleep', 'progress'] as const) {
    take({ meta: { reason }, lastError: 'asleep', _shadow: { obsHeldBecause } } as StatusEvent);
  }
  expect(told).toEqual([{ title, body: 'asleep' }]);
});
