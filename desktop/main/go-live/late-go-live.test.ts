import { beforeEach, expect, test, vi } from 'vitest';
import { createLateGoLive } from './late-go-live.ts';
import type { Word } from './latest-word.ts';

beforeEach(() => {
  vi.useFakeTimers();
  return () => void vi.useRealTimers();
});

test.each<[what: string, latest: Word['says'], isAnswered: boolean, isDue: boolean, told: RegExp[]]>([
  ['viewers see the broadcast', 'go live', true, true, []],
  ['the studio fails again and again', 'go live', false, true, [/has not begun/]],
  ['the phone is still in the pocket', 'go live', false, false, []],
  ['the streamer has pressed Stop', 'stop', false, false, []],
])('what the streamer hears half a minute after Go Live if %s', (_what, latest, isAnswered, isDue, told) => {
  const heard: string[] = [];
  const goLive = createLateGoLive({
    latest: () => ({ says: latest }),
    isAnswered: () => isAnswered,
    isPictureDue: () => isDue,
    tellStreamer: ({ body }) => void heard.push(body),
  });
  goLive(true);
  vi.advanceTimersByTime(10_000);
  goLive(false);
  vi.advanceTimersByTime(20_000);
  expect(heard).toEqual(told.map((words) => expect.stringMatching(words)));
});

test('a Go Live soon after a Stop has half a minute of its own', () => {
  const heard: string[] = [];
  const goLive = createLateGoLive({
    latest: () => ({ says: 'go live' }),
    isAnswered: () => false,
    isPictureDue: () => true,
    tellStreamer: ({ body }) => void heard.push(body),
  });
  goLive(true);
  vi.advanceTimersByTime(23_000);
  goLive(true);
  vi.advanceTimersByTime(23_000);
  expect(heard).toEqual([]);
  vi.advanceTimersByTime(5000);
  expect(heard).toHaveLength(1);
});
