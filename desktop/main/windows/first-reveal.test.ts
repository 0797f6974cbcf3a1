import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFirstReveal } from './first-reveal.ts';

let seen: string[];
let isObsAtLaunch: boolean;
beforeEach(() => {
  vi.useFakeTimers();
  seen = [];
  isObsAtLaunch = true;
});
afterEach(() => vi.useRealTimers());

function start({ isStartedHidden = false, hasSplash = true } = {}) {
  const reveal = createFirstReveal({
    createSplashWindow() {
      if (!hasSplash) throw new Error('no splash');
      return { setStatus: (text) => seen.push(text), close: () => seen.push('closed') };
    },
    showMainWindow: () => seen.push('window'),
    isObsAtLaunch: () => isObsAtLaunch,
    isStartedHidden,
  });
  reveal.openSplash();
  return reveal;
}

test('the window waits for its page and for the studio, in any order', async () => {
  const { reach, isOver } = start();
  reach('shellLoaded');
  await vi.advanceTimersByTimeAsync(59_000);
  expect(seen).toEqual(['Loading studio…']);
  reach('studioEstablished');
  expect(isOver()).toBe(true);
  await vi.advanceTimersByTimeAsync(60_000);
  reach('loadFailed');
  expect(seen).toEqual(['Loading studio…', 'Ready', 'window', 'closed']);

  seen = [];
  const other = start();
  other.reach('studioEstablished');
  other.reach('shellLoaded');
  expect(seen).toEqual(['Almost ready…', 'Ready', 'window']);
});

test('the window does not wait for a studio that the streamer has switched off meanwhile', () => {
  const { reach } = start();
  isObsAtLaunch = false;
  reach('shellLoaded');
  expect(seen).toEqual(['Ready', 'window']);
});

test('the window also shows after a failed load, after a minute, or without a splash', async () => {
  start().reach('loadFailed');
  expect(seen).toEqual(['Ready', 'window']);

  seen = [];
  start();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(seen).toContain('window');

  seen = [];
  start({ hasSplash: false }).reach('studioEstablished');
  expect(seen).toEqual(['window']);
});

test('an app that starts at login shows no window by itself', async () => {
  const { reach, isOver } = start({ isStartedHidden: true });
  reach('shellLoaded');
  reach('studioEstablished');
  await vi.advanceTimersByTimeAsync(60_000);
  expect([seen, isOver()]).toEqual([[], true]);
});
