import { expect, test } from 'vitest';
import type { ShellWindow } from '#platform/shell/shell.ts';
import type { FallbackState, StatusEvent } from '#protocol/streaming-snapshot.ts';
import { createStatusListener } from './status-listener.ts';

test('each change of the failover state is told once, and every window gets every status', () => {
  const told: string[] = [];
  const sent: unknown[][] = [];
  const window = { send: (...push: unknown[]) => void sent.push(push) } as unknown as ShellWindow;
  const onStatus = createStatusListener({
    windows: { all: () => [window, window] },
    notify: ({ title }) => told.push(title) > 0,
    refreshTray: () => undefined,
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
  for (const fallbackState of states) onStatus({ fallbackState, delayDrain: null } as StatusEvent);
  expect(told).toEqual([
    'Vesk.Stream — Reconnecting',
    'Vesk.Stream — Cloud relay restored',
    'Vesk.Stream — Cloud relay failed',
    'Vesk.Stream — Cloud relay degraded',
  ]);
  expect(sent).toHaveLength(states.length * 2 * 2);
  expect(sent.slice(0, 2)).toEqual([
    ['streaming:status', { fallbackState: 'normal', delayDrain: null }],
    ['delay:drain', null],
  ]);
});
