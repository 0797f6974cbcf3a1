import { EventEmitter } from 'node:events';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { UtilityProcess } from '#platform/shell/shell.ts';
import { createMediaProcess } from './media-process.ts';
import type { StreamingProxy } from './streaming-proxy.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a media process that can’t be started, at first or after another process has died, is tried again until it runs', async () => {
  const exits: (() => void)[] = [];
  const starts = [false, true, false, false, true];
  const startUtilityProcess = vi.fn(() => {
    if (!starts.shift()) throw new Error('not enough memory');
    const [stdout, stderr] = [new EventEmitter(), new EventEmitter()];
    const onExit = (listener: (code: number) => void) => void exits.push(() => listener(1));
    return { stdout, stderr, onStart: () => undefined, onExit, pid: () => 1 } as unknown as UtilityProcess;
  });
  const streaming = { attach: vi.fn(), detach: () => {}, start: async () => ({ ok: true }) };
  const { spawnMediaProcess } = createMediaProcess({
    streaming: streaming as unknown as StreamingProxy,
    startUtilityProcess,
    module: '',
    env: {},
  });
  spawnMediaProcess();
  await vi.advanceTimersByTimeAsync(5000);
  exits[0]?.();
  await vi.advanceTimersByTimeAsync(5000);
  expect(startUtilityProcess).toHaveBeenCalledTimes(5);
  expect(streaming.attach).toHaveBeenCalledTimes(2);
});
