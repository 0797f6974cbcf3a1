import { expect, test } from 'vitest';
import { SendLag } from './send-lag.ts';

const SECOND = 1000;
/** Of each second of the program, how much comes and how much is sent. */
type Part = readonly [seconds: number, comes: number, isSent: number];

/** The seconds after which the lag turned to late, and back. */
function turns(...parts: readonly Part[]): number[] {
  const lag = new SendLag();
  // The program has run for an hour, of which ffmpeg knows nothing.
  let [second, program, sent] = [0, 3600 * SECOND, 0];
  const found: number[] = [];
  for (const [seconds, comes, isSent] of parts) {
    for (const until = second + seconds; second < until; second += 1) {
      const wasLate = lag.isLate;
      // ffmpeg's figures are half a second old, and tell whole seconds.
      lag.note(program, Math.floor((sent - SECOND / 2) / SECOND) * SECOND);
      if (lag.isLate !== wasLate) found.push(second);
      program += comes * SECOND;
      sent = Math.min(sent + isSent * SECOND, program - 3600 * SECOND);
    }
  }
  return found;
}

test.each<[what: string, parts: readonly Part[], turns: readonly number[]]>([
  ['a line that is wide enough is never late', [[3600, 1, 2]], []],
  ['a line of half the bitrate is late for good', [[600, 1, 0.5]], [18]],
  [
    'a line that is wide again catches up, and then proves it',
    [
      [60, 1, 0.5],
      [120, 1, 2],
    ],
    [18, 96],
  ],
  [
    'a line that was narrow for a moment is no trouble',
    [
      [10, 1, 0.5],
      [60, 1, 2],
      [10, 1, 0.5],
      [60, 1, 2],
    ],
    [],
  ],
  [
    'a platform that has missed a part is not in time',
    [
      [60, 1, 0.5],
      [1, 0, 30],
      [300, 1, 0.5],
    ],
    [18],
  ],
  [
    'a source that was gone is not late when it leaps to now',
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
