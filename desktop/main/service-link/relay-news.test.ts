import { expect, test } from 'vitest';
import type { FallbackState, StatusEvent } from '#protocol/streaming-snapshot.ts';
import { createRelayNews } from './relay-news.ts';

test('each change of the relay is told once', () => {
  const told: string[] = [];
  const onStatus = createRelayNews({
    notify: ({ title }) => told.push(title) > 0,
    openStreamerWindow: () => undefined,
  });
  const states: FallbackState[] = [
    'normal',
    'recovering',
    'normal',
    'local-fallback',
    'local-fallback',
    'cloud-failover',
  ];
  for (const fallbackState of states) onStatus({ fallbackState } as StatusEvent);
  expect(told).toEqual([
    'Vesk.Stream — Reconnecting',
    'Vesk.Stream — Cloud relay restored',
    'Vesk.Stream — Cloud relay failed',
    'Vesk.Stream — Cloud relay degraded',
  ]);
});
