import { expect, test, vi } from 'vitest';
import type { StatusEvent } from '#protocol/streaming-snapshot.ts';
import { createHeldObsNews } from './held-obs-news.ts';

test.each([
  ["their OBS's broadcast", 'asleep', 'Vesk.Stream — OBS is not on air'],
  ["the studio's broadcast", null, 'Vesk.Stream — You are not on air'],
])('the streamer is told once that %s has ended while the PC was asleep', async (_whose, obsHeldBecause, title) => {
  const told: unknown[] = [];
  const take = createHeldObsNews(
    (news) => void told.push(news),
    async () => {},
  );
  for (const reason of ['studio-ended', 'ended-asleep', 'progress'] as const) {
    take({ meta: { reason }, lastError: 'asleep', _shadow: { obsHeldBecause } } as StatusEvent);
  }
  await Promise.resolve();
  expect(told).toEqual([{ title, body: 'asleep' }]);
});

test('the streamer reads nothing about an OBS that goes on air after all', async () => {
  const tellStreamer = vi.fn();
  const heldBecause = (obsHeldBecause: string | null) =>
    take({ meta: { reason: 'progress' }, lastError: null, _shadow: { obsHeldBecause } } as StatusEvent);
  const take = createHeldObsNews(tellStreamer, async () => heldBecause(null));
  heldBecause('stopped');
  await Promise.resolve();
  expect(tellStreamer).not.toHaveBeenCalled();
});
