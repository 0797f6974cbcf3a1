import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { endFeatures, startFeatures, type Feature } from './feature.ts';

let done: string[];

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation((text) => void done.push(String(text)));
  done = [];
});
afterEach(() => vi.useRealTimers());

const endless = () => new Promise(() => undefined);
const note = (what: string) => () => void done.push(what);

test('features start in order, and no further step starts once the app quits', async () => {
  let isQuitting = false;
  const features: Feature[] = [
    { whenReady: { a: note('a') } },
    { whenReady: { '[b] failed': () => Promise.reject(new Error('no')), quit: () => (isQuitting = true) } },
    { whenReady: { window: note('window') } },
  ];
  await startFeatures(features, () => isQuitting);
  expect(done).toEqual(['a', '[b] failed: no']);
});

test('features end in reverse order despite steps that fail or hang, and last words depend on the state before the quit', async () => {
  let isLive = true;
  const stop = () => {
    isLive = false;
    done.push('broadcast');
  };
  const features: Feature[] = [
    { whenQuitting: () => ({ media: stop }) },
    { whenQuitting: () => ({ '[obs] endless': endless, '[obs] failing': () => Promise.reject(new Error('no')) }) },
    { lastWords: () => (isLive ? { goodbye: note('goodbye') } : {}) },
  ];
  const ended = endFeatures(features);
  await vi.advanceTimersByTimeAsync(2500);
  await ended;
  expect(done).toEqual(['[obs] endless: not done after 2500 ms', '[obs] failing: no', 'broadcast', 'goodbye']);
});

test('in a hurry, every step has begun when endFeatures returns', () => {
  const features: Feature[] = [
    { whenQuitting: () => ({ media: note('broadcast') }) },
    { whenQuitting: () => ({ archive: endless, lease: note('lease') }) },
    { lastWords: () => ({ goodbye: note('goodbye') }) },
  ];
  void endFeatures(features, true);
  expect(done).toEqual(['lease', 'broadcast', 'goodbye']);
});

test('several last messages to a silent service delay the quit only once', async () => {
  const isOver = vi.fn();
  void endFeatures([{ lastWords: () => ({ a: endless, b: endless }) }, { lastWords: () => ({ c: endless }) }]).then(
    isOver,
  );
  await vi.advanceTimersByTimeAsync(2499);
  expect(isOver).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(isOver).toHaveBeenCalled();
});
