import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createEvents } from '#platform/shell/events.ts';
import type { ShellWindow, WindowEvents } from '#platform/shell/shell.ts';
import { createServiceWindows } from './service-window.ts';
import { createStreamerWindows } from './streamer-window.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a Streamer Mode window that was opened without a network and closed again loads its page later', async () => {
  const { on, emit } = createEvents<WindowEvents>();
  const load = vi.fn();
  const act = () => undefined;
  const window: Partial<ShellWindow> = {
    on,
    isMinimized: () => false,
    isDestroyed: () => false,
    show: act,
    focus: act,
    hide: act,
    load: act,
  };
  const { openStreamerWindow } = createStreamerWindows({
    openServiceWindow: createServiceWindows({
      openPage: () => ({ window: window as ShellWindow, load }),
      isServiceUp: async () => true,
      unreachablePage: new URL('file:///away'),
    }),
    mainWindow: () => undefined,
    canHide: () => true,
    routeNavigation: act,
  });
  openStreamerWindow();
  emit('load-failed', -106);
  emit('close', act);
  openStreamerWindow();
  await vi.advanceTimersByTimeAsync(5000);
  expect(load).toHaveBeenCalledTimes(2);
});
