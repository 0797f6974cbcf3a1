import { expect, test } from 'vitest';
import { SendLag } from './send-lag.ts';

const SECOND = 1000;
/** In each of the `seconds`, `comes` seconds of the program arrive, and ffmpeg sends `isSent` seconds of it. */
type Part = readonly [seconds: number, comes: number, isSent: number];

/** Returns the seconds at which the warning about a slow connection begins or ends. */
function turns(...parts: readonly Part[]): number[] {
  const lag = new SendLag();
  // The program has already run for an hour when ffmpeg starts.
  let [second, program, sent] = [0, 3600 * SECOND, 0];
  const found: number[] = [];
  for (const [seconds, comes, isSent] of parts) {
    for (const until = second + seconds; second < until; second += 1) {
      const wasLate = lag.isLate;
      // Each report of ffmpeg is half a second old, and counts only whole seconds.
      lag.note(program, Math.floor((sent - SECOND / 2) / SECOND) * SECOND);
      if (lag.isLate !== wasLate) found.push(second);
      program += comes * SECOND;
      sent = Math.min(sent + isSent * SECOND, program - 3600 * SECOND);
    }
  }
  return found;
}

test.each<[what: string, parts: readonly Part[], turns: readonly number[]]>([
  ['a connection that is fast enough is never late', [[3600, 1, 2]], []],
  ['a connection that is half as fast as needed stays late', [[600, 1, 0.5]], [18]],
  [
    'a connection that is fast again catches up, and is in time a while later',
    [
      [60, 1, 0.5],
      [120, 1, 2],
    ],
    [18, 96],
  ],
  [
    'a connection that is slow for a moment is not late',
    [
      [10, 1, 0.5],
      [60, 1, 2],
      [10, 1, 0.5],
      [60, 1, 2],
    ],
    [],
  ],
  [
    'a destination that has skipped a part stays late while its connection is slow',
    [
      [60, 1, 0.5],
      [1, 0, 30],
      [300, 1, 0.5],
    ],
    [18],
  ],
  [
    'a source that resumes after a pause makes no destination late',
    [
      [60, 1, 2],
      [20, 0, 2],
      [1, 20, 40],
      [60, 1, 2],
    ],
    [],
  ],
])('%s', (_, parts, expected) => {
  expect(turns(...parts)).toEqual(expected);
});
