import { setTimeout as sleep } from 'node:timers/promises';
import { beforeEach, expect, test, vi } from 'vitest';
import {
  buildHideSchedule,
  closeObsMessageByPid,
  hideObsWindowByPid,
  minimizeObsWindowByPid,
  showObsWindowByPid,
} from './obs-window.ts';
import { buildHidePsScript, readPid } from './window-scripts.ts';

const log = vi.spyOn(console, 'log');
const spawnImpl = vi.fn<(args: readonly string[]) => Promise<unknown>>();

beforeEach(() => {
  log.mockReset();
  spawnImpl.mockReset().mockRejectedValue(new Error('no PowerShell'));
});

test.each([
  [{}, [...Array<number>(9).fill(120), 750, 750, 750, 750]],
  [{ attempts: 0 }, []],
  [{ attempts: 3, fastWindowMs: 0 }, [750, 750]],
  [{ attempts: 3, fastMs: 1.5 }, [120, 120]],
])('the hide schedule %j waits as long as it should between attempts', (schedule, waits) => {
  expect(buildHideSchedule(schedule)).toEqual(waits);
});

test.each([
  [7, 7],
  ['123abc', 123],
  [0, undefined],
  [-5, undefined],
  ['abc', undefined],
  [undefined, undefined],
])('the process id %j is read as %s', (pid, id) => {
  expect(readPid(pid)).toBe(id);
});

test('a window that is revealed while it is still being hidden stays in sight', async () => {
  let isInSight = true;
  spawnImpl.mockImplementation(async ([, , , script = '']) => {
    const isReveal = script.includes('ZorvShow');
    // Hiding takes longer than showing.
    await sleep(isReveal ? 5 : 30);
    isInSight = isReveal;
  });
  const options = { spawnImpl, platform: 'win32' } as const;
  const hiding = hideObsWindowByPid(7, { ...options, schedule: [10, 10, 10, 10, 10] });
  await sleep(15);
  await showObsWindowByPid(7, options);
  await hiding;
  await sleep(50);
  expect(isInSight).toBe(true);
});

test('window commands run only on Windows, and go on when PowerShell fails', async () => {
  const options = { spawnImpl, platform: 'win32' } as const;
  await hideObsWindowByPid(7, { ...options, schedule: [1, 1] });
  expect(spawnImpl).toHaveBeenCalledTimes(3);
  expect(spawnImpl).toHaveBeenLastCalledWith(['-NoProfile', '-NonInteractive', '-Command', buildHidePsScript(7)]);
  expect(log).toHaveBeenCalledWith(expect.stringContaining('3 attempts'));
  await showObsWindowByPid(7, options);
  await minimizeObsWindowByPid(7, options);
  await closeObsMessageByPid(7, options);
  expect(spawnImpl).toHaveBeenCalledTimes(6);

  log.mockClear();
  for (const command of [hideObsWindowByPid, showObsWindowByPid, minimizeObsWindowByPid, closeObsMessageByPid]) {
    await command(7, { ...options, showsWindow: true });
    await command(undefined, options);
    expect(log).toHaveBeenCalledTimes(2);
    log.mockClear();
    await command(7, { ...options, platform: 'linux' });
    expect(log).not.toHaveBeenCalled();
  }
  expect(spawnImpl).toHaveBeenCalledTimes(6);
});
