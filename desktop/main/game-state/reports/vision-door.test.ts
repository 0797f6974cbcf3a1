import { expect, test, vi } from 'vitest';
import type { GameStateReport } from '#shared/game-state/report.ts';
import { makeShadow } from '#shared/game-state/vision/vision-shadow.ts';
import { floorReport } from './floor.ts';
import { createVisionDoor, type VisionWindow } from './vision-door.ts';

function open(window: VisionWindow = {}) {
  const reports: GameStateReport[] = [];
  const shadow = makeShadow();
  const door = createVisionDoor({ ...window, shadow, report: (report) => reports.push(report) });
  const see = (reading: unknown) => door.ingestVisionReading(reading, true);
  return { reports, shadow, door, see };
}

const SEEN = { v: 1, game: 'apex', state: 'menu', source: 'vision', confidence: 0, sessionId: '' };

test.each([
  [{}, {}],
  [
    { state: 'in_match', sessionId: 'x', source: 'gsi', ts: 5 },
    { state: 'in_match', sessionId: 'x' },
  ],
  [{ confidence: '0.9' }, { confidence: 0.9 }],
  [{ confidence: 1.7 }, { confidence: 1.7 }],
  [{ confidence: [1] }, {}],
  [{ confidence: { valueOf: 1 } }, {}],
  [{ window: 'match_end', windowSecondsLeft: 12 }, { window: { class: 'match_end', secondsLeft: 12 } }],
  [{ window: 'match_end', windowSecondsLeft: null }, { window: { class: 'match_end', secondsLeft: 0 } }],
  [
    { window: 'match_end', event: 'window_open' },
    { window: { class: 'match_end' }, event: 'window_open' },
  ],
  [{ windowSecondsLeft: 12, packVersion: -1 }, {}],
  [{ packVersion: '3' }, { packVersion: 3 }],
])('the reading %j becomes a report', (reading, report) => {
  const { reports, see } = open();
  expect(see({ gameSlug: 'apex', ...reading })).toEqual({ ok: true });
  expect(reports).toStrictEqual([{ ...SEEN, ...report }]);
});

test.each([
  [{ gameSlug: 'cs2', game: 'apex' }, 'not_a_vision_game'],
  [{}, 'not_a_vision_game'],
  [null, 'bad_reading'],
  [[], 'bad_reading'],
])('%j is refused: %s', (reading, reason) => {
  const { reports, door, see } = open();
  expect(see(reading)).toEqual({ ok: false, reason });
  expect(door.ingestVisionReading({ game: 'apex' }, false)).toEqual({ ok: false, reason: 'not_started' });
  expect([reports, door.status().refused]).toEqual([[], 2]);
});

test('a report says how reliable its vision pack has been so far', () => {
  const { reports, shadow, see } = open();
  shadow.truth({ gameSlug: 'dbd', event: 'match_end', atMs: 0 }, 0);
  shadow.candidate({ gameSlug: 'dbd', event: 'match_end', atMs: 0, packVersion: 4 }, 0);
  shadow.tick(10_000);
  see({ game: 'dbd', packVersion: 4 });
  expect(reports[0]?.shadow).toEqual({ hits: 1, misses: 0, phantoms: 0 });
});

test('each look opens the vision window and tells it the game, and a look without a game tells it once to stop', () => {
  const log = vi.spyOn(console, 'log').mockReturnValue();
  const told: unknown[] = [];
  const { door } = open({
    ensureVisionWindow: () => ({ ok: false, error: 'crashed' }),
    sendVisionStatus: ({ slug, standDown }) => told.push(standDown || slug),
  });
  for (const games of [[], ['overwatch'], ['overwatch'], ['cs2', 'apex'], ['cs2'], []]) door.notePresence(games);
  expect(told).toEqual(['overwatch', 'overwatch', 'apex', true]);
  expect(door.status()).toMatchObject({ ensures: 3, slug: '', window: null });
  expect(log.mock.calls).toEqual(Array(3).fill(['[gamestate] the vision window could not be created: crashed']));
});

test.each([
  ['apex', undefined, null, true],
  ['apex', true, { source: 'presence' }, true],
  ['apex', true, { source: 'vision' }, false],
  ['apex', true, { source: 'gsi' }, false],
  ['fortnite', undefined, null, false],
  ['', undefined, null, false],
])('a report that %j runs never replaces a better one', (game, focused, held, isTold) => {
  expect(floorReport(game, focused, held as GameStateReport | null) !== null).toBe(isTold);
});
