/*
 * Plays short evenings through `after` and compares what `maySee` and `isDue` make of the result.
 * `play` folds the steps into one `Evening` and returns a time after the last of them, at which
 * both tables ask. The first table holds evenings with a certain outcome, the second those that
 * stay open.
 */
import { expect, test } from 'vitest';
import { after, BEGINNING, type Evening, isDue, maySee, type What } from './what-viewers-may-see.ts';

const MINUTE_MS = 60_000;
const SOURCES = ['OBS', 'the phone', 'the studio'] as const;

/** A `?` stands before what the app may not have heard of. */
type Step = What | `?${What}`;

/** Plays an evening with a minute between two steps. */
function play(...steps: readonly Step[]): { evening: Evening; at: number } {
  let evening = BEGINNING;
  // Carried from step to step, because some rules depend on it: "the program has ended" takes OBS
  // off air only at `none`, and "the app quits" keeps it on air only otherwise.
  let obs: 'none' | 'connected' = 'none';
  steps.forEach((step, index) => {
    const what = step.replace('?', '') as What;
    if (what === 'Stop Streaming in OBS') obs = 'none';
    // With zero here, what goes off air is seen no longer than its own step. After two steps, the
    // last is at 60,000 and the question at 120,000, so only `now` counts.
    const happened = { what, at: index * MINUTE_MS, isSure: what === step, obs, seenMs: 0, recordedMs: 0 };
    evening = after(evening, happened);
    if (what === 'Start Streaming in OBS') obs = 'connected';
  });
  return { evening, at: steps.length * MINUTE_MS };
}

test.each<[readonly Step[], readonly (typeof SOURCES)[number][]]>([
  [['Start Streaming in OBS'], ['OBS', 'the phone']],
  [
    ['Start Streaming in OBS', 'Go Live'],
    ['OBS', 'the phone', 'the studio'],
  ],
  [
    ['Start Streaming in OBS', 'Go Live', 'Go Live is refused'],
    ['OBS', 'the phone'],
  ],
  [['Start Streaming in OBS', 'Stop'], []],
  [
    ['Start Streaming in OBS', 'Stop', 'Go Live', 'Go Live has put OBS back on air'],
    ['OBS', 'the phone'],
  ],
  [
    ['Start Streaming in OBS', 'the app quits'],
    ['OBS', 'the phone'],
  ],
  [['Start Streaming in OBS', 'Stop', 'the app quits'], []],
  [['Start Streaming in OBS', 'Stop Streaming in OBS', 'the program has ended'], []],
  [['Go Live', 'the app quits'], []],
  [
    ['Go Live', 'the PC sleeps overnight', 'Start Streaming in OBS'],
    ['OBS', 'the phone'],
  ],
])('after %j, viewers may see %j', (steps, seen) => {
  const { evening, at } = play(...steps);
  expect(SOURCES.filter((source) => maySee(evening, source, at))).toEqual(seen);
  // Holds only because each row ends with a single possibility.
  expect(isDue(evening)).toBe(seen.length > 0);
});

test.each<[Step, (typeof SOURCES)[number], Step]>([
  ['Go Live', 'the studio', '?End for everyone'],
  ['Start Streaming in OBS', 'OBS', 'Stop while the app knows of no broadcast'],
])('after %j, viewers may or may not see %s once there is %j', (begin, source, end) => {
  const { evening, at } = play(begin, end);
  // Both possibilities remain: one is enough for `maySee`, while `isDue` needs all.
  expect([maySee(evening, source, at), isDue(evening)]).toEqual([true, false]);
});
