import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { readConfig } from '#platform/os/config.ts';
import { createEvents } from '#platform/shell/events.ts';
import type { ShellWindow, WindowEvents } from '#platform/shell/shell.ts';
import { createServicePages, createServiceWindows } from './service-window.ts';

const SECOND_MS = 1000;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** The test itself sends the window's events. */
function openWindow(isPersistent: boolean) {
  const { on, emit } = createEvents<WindowEvents>();
  const loads = vi.fn();
  const window: Partial<ShellWindow> = { on, load: loads, userAgent: () => '', setUserAgent: () => undefined };
  const openPage = createServicePages({
    windows: { create: () => window as ShellWindow },
    session: { clearHttpCache: async () => undefined },
    config: readConfig([], {}),
    icon: '',
    bridgeScript: '',
  });
  createServiceWindows(openPage)({ title: 'Test', width: 1, height: 1, section: '', isPersistent });
  return { emit, loads };
}

test('a page that does not load is requested again until its document is there', () => {
  const { emit, loads } = openWindow(true);
  vi.advanceTimersByTime(32 * SECOND_MS);
  expect(loads).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(34 * SECOND_MS);
  expect(loads).toHaveBeenCalledTimes(3);
  emit('dom-ready');
  vi.advanceTimersByTime(600 * SECOND_MS);
  expect(loads).toHaveBeenCalledTimes(3);
});

test.each([
  ['a failed load is tried again', true, -102, 2],
  ['a load that another load replaced is not tried again', true, -3, 1],
  ['a failed load in a window that is not persistent is not tried again', false, -102, 1],
])('%s', (_, isPersistent, code, count) => {
  const { emit, loads } = openWindow(isPersistent);
  emit('load-failed', code);
  vi.advanceTimersByTime(29 * SECOND_MS);
  expect(loads).toHaveBeenCalledTimes(count);
  emit('closed');
  vi.advanceTimersByTime(600 * SECOND_MS);
  expect(loads).toHaveBeenCalledTimes(count);
});
