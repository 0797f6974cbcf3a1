import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createAdvancedStudio } from './advanced-studio.ts';
import { buildMinimizePsArgs, buildShowPsArgs } from './window-scripts.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());
vi.spyOn(console, 'log').mockReturnValue();

function setUp() {
  const runs: string[] = [];
  const told: boolean[] = [];
  /** For each masking of OBS's log, how many times OBS's window had been shown or hidden by then. */
  const maskedAfter: number[] = [];
  const studio = { pid: 7 as number | undefined };
  const [show, minimize] = [buildShowPsArgs(7), buildMinimizePsArgs(7)].map(String);
  const window = createAdvancedStudio({
    pid: () => studio.pid,
    onChange: (isOpen) => told.push(isOpen),
    maskLog: async () => void maskedAfter.push(runs.length),
    platform: 'win32',
    async spawnImpl(args) {
      runs.push(String(args) === show ? 'show' : String(args) === minimize ? 'minimize' : 'other');
      await new Promise((resolve) => setTimeout(resolve, 1000));
    },
  });
  const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
  return { window, runs, told, maskedAfter, studio, pass };
}

test('OBS is hidden when the streamer returns to the app, but not by the focus change that opening OBS causes', async () => {
  const { window, runs, told, pass } = setUp();
  void window.open();
  window.onMainWindowFocus();
  await pass(1000);
  await pass(1999);
  window.onMainWindowFocus();
  expect([window.isOpen(), told]).toEqual([true, [true]]);
  await pass(1);
  window.onMainWindowFocus();
  await pass(0);
  expect([window.isOpen(), told, runs]).toEqual([false, [true, false], ['show', 'minimize']]);
});

test('a window that is closed while it still opens doesn’t stay open, also when the studio has ended', async () => {
  const { window, runs, studio, pass } = setUp();
  void window.open();
  void window.hide('studio teardown');
  studio.pid = undefined;
  await pass(2000);
  expect([window.isOpen(), runs]).toEqual([false, ['show', 'minimize']]);
  expect(await window.open()).toBe(false);
});

test("OBS's log is masked from before its window appears until the window is out of sight", async () => {
  const { window, maskedAfter, pass } = setUp();
  void window.open();
  await pass(5000);
  void window.hide('explicit close');
  await pass(20_000);
  const { length } = maskedAfter;
  await pass(5000);
  expect(maskedAfter).toHaveLength(length);
  expect([...new Set(maskedAfter)]).toEqual([0, 1, 2]);
});
