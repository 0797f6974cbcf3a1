import { beforeEach, expect, test, vi } from 'vitest';
import { createLateGoLive } from './late-go-live.ts';
import type { Word } from './latest-word.ts';

beforeEach(() => {
  vi.useFakeTimers();
  return () => void vi.useRealTimers();
});

test.each<[what: string, latest: `${Word['says']}, ${Word['from']}`, isOnAir: boolean, isDue: boolean, told: RegExp[]]>(
  [
    ['viewers see the broadcast', 'go live, this PC', true, true, []],
    ['the studio fails again and again', 'go live, this PC', false, true, [/has not begun/]],
    ['the phone is still in the pocket', 'go live, phone', false, false, []],
    ['the streamer has pressed Stop', 'stop, this PC', false, false, []],
    ['an earlier "End for everyone" has ended it', 'stop, service', false, false, [/ended on another device/]],
  ],
)('what the streamer hears half a minute after Go Live if %s', (_what, latest, isOnAir, isDue, told) => {
  const heard: string[] = [];
  const [says, from] = latest.split(', ') as [Word['says'], Word['from']];
  const goLive = createLateGoLive({
    latest: () => ({ says, from }),
    isOnAir: () => isOnAir,
    isPictureDue: () => isDue,
    tellStreamer: ({ body }) => void heard.push(body),
  });
  goLive();
  vi.advanceTimersByTime(10_000);
  goLive();
  vi.advanceTimersByTime(20_000);
  expect(heard).toEqual(told.map((words) => expect.stringMatching(words)));
});
