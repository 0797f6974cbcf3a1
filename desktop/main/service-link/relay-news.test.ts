import { expect, test } from 'vitest';
import type { StatusEvent } from '#protocol/streaming-snapshot.ts';
import { createRelayNews } from './relay-news.ts';

test('the streamer is told of each change of the relay once, but not of the change that a Stop causes', () => {
  const told: string[] = [];
  const onStatus = createRelayNews(({ title }) => void told.push(title));
  const states = [
    ['normal', 'relay'],
    ['recovering', 'relay'],
    ['normal', 'relay'],
    ['local-fallback', null],
    ['local-fallback', null],
    ['normal', null],
    ['cloud-failover', 'relay'],
  ];
  for (const [fallbackState, activeCloudHost] of states) onStatus({ fallbackState, activeCloudHost } as StatusEvent);
  expect(told).toEqual([
    'Vesk.Stream — Reconnecting',
    'Vesk.Stream — Cloud relay restored',
    'Vesk.Stream — Cloud relay failed',
    'Vesk.Stream — Cloud relay degraded',
  ]);
});
