import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { readConfig } from '#platform/os/config.ts';
import { createEvents, type Events } from '#platform/shell/events.ts';
import type { ShellWindow, WindowEvents } from '#platform/shell/shell.ts';
import { createServicePages, createServiceWindows } from './service-window.ts';

const SECOND_MS = 1000;

type Emit = Events<WindowEvents>['emit'];

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

let isServiceUp: boolean;

/** The test itself sends the window's events. */
function openWindow() {
  const { on, emit } = createEvents<WindowEvents>();
  const loads: string[] = [];
  const window: Partial<ShellWindow> = {
    on,
    load: (url) => void loads.push(new URL(url).pathname),
    userAgent: () => '',
    setUserAgent: () => undefined,
    isDestroyed: () => false,
  };
  const openPage = createServicePages({
    windows: { create: () => window as ShellWindow },
    session: { clearHttpCache: async () => undefined },
    config: readConfig([], {}),
    icon: '',
    bridgeScript: '',
  });
  const unreachablePage = new URL('file:///away');
  const openWindow = createServiceWindows({ openPage, unreachablePage, isServiceUp: async () => isServiceUp });
  openWindow({ title: 'Test', width: 1, height: 1, section: '' });
  return { emit, loads };
}

test.each([
  ['fails', 0, (emit: Emit) => emit('load-failed', -106)],
  ['gets no answer', 30 * SECOND_MS, () => undefined],
])('a page that %s gives way to a notice until the service answers', async (_, afterMs, fail) => {
  isServiceUp = false;
  const { emit, loads } = openWindow();
  fail(emit);
  await vi.advanceTimersByTimeAsync(afterMs);
  expect(loads).toEqual(['/app', '/away']);
  emit('dom-ready');
  await vi.advanceTimersByTimeAsync(600 * SECOND_MS);
  expect(loads).toHaveLength(2);
  isServiceUp = true;
  await vi.advanceTimersByTimeAsync(3 * SECOND_MS);
  expect(loads.slice(2)).toEqual(['/app']);
  emit('dom-ready');
  await vi.advanceTimersByTimeAsync(600 * SECOND_MS);
  expect(loads).toHaveLength(3);
});

test('a page that has crashed is loaded again, but a load that another load replaced is not', async () => {
  isServiceUp = true;
  const { emit, loads } = openWindow();
  emit('load-failed', -3);
  emit('dom-ready');
  await vi.advanceTimersByTimeAsync(600 * SECOND_MS);
  expect(loads).toEqual(['/app']);
  emit('page-gone', 'crashed');
  await vi.advanceTimersByTimeAsync(3 * SECOND_MS);
  expect(loads).toEqual(['/app', '/app']);
});
