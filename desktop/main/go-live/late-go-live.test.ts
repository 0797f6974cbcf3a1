import { beforeEach, expect, test, vi } from 'vitest';
import { createLateGoLive } from './late-go-live.ts';
import type { Word } from './latest-word.ts';

beforeEach(() => {
  vi.useFakeTimers();
  return () => void vi.useRealTimers();
});

type Latest = `${Word['says']}, ${Word['from']}, ${number}`;

test.each<[what: string, latest: Latest, isAnswered: boolean, isDue: boolean, told: RegExp[]]>([
  ['viewers see the broadcast', 'go live, this PC, 10', true, true, []],
  ['the studio fails again and again', 'go live, this PC, 10', false, true, [/has not begun/]],
  ['the phone is still in the pocket', 'go live, phone, 10', false, false, []],
  ['the streamer has pressed Stop', 'stop, this PC, 15', false, false, []],
  ['it was certainly ended after that on the phone', 'stop, service, 15', false, true, []],
  ['it was ended on the phone, perhaps before that', 'stop, service, 10', false, true, [/ended on another device/]],
])('what the streamer hears half a minute after Go Live if %s', (_what, latest, isAnswered, isDue, told) => {
  const heard: string[] = [];
  const [says, from, at] = latest.split(', ') as [Word['says'], Word['from'], string];
  const goLive = createLateGoLive({
    latest: () => ({ says, from, at: Number(at) }),
    isAnswered: () => isAnswered,
    isPictureDue: () => isDue,
    tellStreamer: ({ body }) => void heard.push(body),
  });
  goLive({ at: 0 }, true);
  vi.advanceTimersByTime(10_000);
  goLive({ at: 10 }, false);
  vi.advanceTimersByTime(20_000);
  expect(heard).toEqual(told.map((words) => expect.stringMatching(words)));
});

test('a Go Live soon after a Stop has half a minute of its own', () => {
  const heard: string[] = [];
  const goLive = createLateGoLive({
    latest: () => ({ says: 'go live', from: 'this PC', at: 0 }),
    isAnswered: () => false,
    isPictureDue: () => true,
    tellStreamer: ({ body }) => void heard.push(body),
  });
  goLive({ at: 0 }, true);
  vi.advanceTimersByTime(23_000);
  goLive({ at: 23 }, true);
  vi.advanceTimersByTime(23_000);
  expect(heard).toEqual([]);
  vi.advanceTimersByTime(5000);
  expect(heard).toHaveLength(1);
});
