import { expect, test } from 'vitest';
import { makeShadow, type Shadow } from './vision-shadow.ts';

const GAME = 'apex';
const edge = (atMs: number, more: object = {}) => ({ gameSlug: GAME, event: 'match_end', atMs, ...more });

/** Compares events that the game has reported (`truths`) with events that were seen on the screen (`candidates`). */
function measure(truths: readonly number[], candidates: readonly number[], judgedMs: number, shadow = makeShadow()) {
  shadow.arm(GAME);
  for (const atMs of truths) shadow.truth(edge(atMs), NaN);
  for (const atMs of candidates) shadow.candidate(edge(atMs, { packVersion: 3 }), NaN);
  return shadow.tick(judgedMs).map(({ verdict, atMs, deltaMs }) => [verdict, atMs, deltaMs]);
}

const totals = (shadow: Shadow) =>
  shadow.counters().map((row) => [row.packVersion, row.hits, row.misses, row.phantoms]);

test.each([
  ['a truth takes a candidate that is not due yet', [0], [3000], 7000, [['hit', 0, 3000]]],
  ['nothing is final before the horizon', [0], [3000], 6999, []],
  ['a truth and a candidate that are 5 s apart are one event', [0], [5000], 20_000, [['hit', 0, 5000]]],
  [
    'a truth and a candidate that are further apart are two events',
    [0],
    [5001],
    20_000,
    [
      ['miss', 0, 0],
      ['phantom', 5001, 0],
    ],
  ],
  [
    'of two candidates that are equally near, the first counts',
    [200],
    [0, 400],
    7400,
    [
      ['hit', 200, -200],
      ['phantom', 400, 0],
    ],
  ],
  [
    'an older truth takes its candidate before a newer truth does',
    [0, 3000],
    [2900],
    20_000,
    [
      ['hit', 0, 2900],
      ['miss', 3000, 0],
    ],
  ],
  ['a candidate waits for a truth that it may belong to', [4000], [0], 7500, []],
])('%s', (_case, truths, candidates, judgedMs, verdicts) => {
  expect(measure(truths, candidates, judgedMs)).toEqual(verdicts);
});

test('a candidate that came first is counted once its truth is due', () => {
  const shadow = makeShadow();
  expect(measure([4000], [0], 10_999, shadow)).toEqual([]);
  expect(shadow.tick(11_000)).toMatchObject([{ verdict: 'hit', deltaMs: -4000 }]);
  expect(totals(shadow)).toEqual([[3, 1, 0, 0]]);
});

test('a game is not counted while only truths or only candidates were seen', () => {
  const shadow = makeShadow();
  shadow.truth(edge(0), 0);
  shadow.tick(7000);
  expect(shadow.counters()).toEqual([]);
  expect(shadow.stats()).toMatchObject({ ignored: 1, pending: 0 });
  expect(shadow.summary(GAME)).toMatchObject({ gameSlug: GAME, packVersion: 0, samples: 0 });
});

test('a new pack is judged only by the events of its own time', () => {
  const shadow = makeShadow();
  shadow.candidate(edge(0, { packVersion: 2 }), 0);
  shadow.truth(edge(20_000), 20_000);
  shadow.candidate(edge(40_000, { packVersion: 10 }), 26_000);
  shadow.tick(60_000);
  expect(totals(shadow)).toEqual([
    [10, 0, 0, 1],
    [2, 0, 1, 1],
  ]);
});

test('if too many events wait, the oldest is dropped', () => {
  const shadow = makeShadow();
  for (let atMs = 0; atMs < 201; atMs++) shadow.truth(edge(atMs), 0);
  expect(shadow.stats()).toMatchObject({ pendingTruths: 200, dropped: 1 });
});

const THROWS = { valueOf: 1, toString: 1 };

test.each([
  null,
  [],
  {},
  edge(NaN),
  { ...edge(0), event: '' },
  { ...edge(0), gameSlug: '', game: GAME },
  edge(THROWS as never),
])('%j is no event', (given) => {
  const shadow = makeShadow({ toleranceMs: THROWS, maxPending: -1 });
  expect(shadow.truth(given, THROWS)).toEqual({ ok: false, reason: 'bad_event', verdicts: [] });
  expect(shadow.candidate(given, 0)).toMatchObject({ ok: false });
  expect([shadow.horizonMs, shadow.stats().refused]).toEqual([7000, 2]);
});
