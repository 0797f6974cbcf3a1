import { expect, test } from 'vitest';
import { isKnownGame, normalizeReport } from './report.ts';

const EMPTY = { v: 1, game: '', state: 'menu', confidence: 0, source: 'presence', sessionId: '' };
const GSI = { game: 'cs2', state: 'live', confidence: 1, source: 'gsi', focused: false };
const VISION = { state: 'in_match', source: 'vision' };
const counts = (hits: unknown, misses: unknown, phantoms: unknown) => ({ hits, misses, phantoms });

/** 100,000 levels of lists: a function that calls itself for each level would crash. */
const deepList: unknown = JSON.parse(`${'['.repeat(100_000)}"in_match"${']'.repeat(100_000)}`);

test.each([null, 'text', 7, true, {}, [], [{ game: 'cs2' }]])('%j is read as an empty report', (raw) => {
  expect(normalizeReport(raw)).toStrictEqual(EMPTY);
});

test.each([
  [
    'ignores letter case and blanks around words',
    { state: 'IN_MATCH', source: ' GSI ' },
    { state: 'in_match', source: 'gsi' },
  ],
  ['reads a list by its members', { state: ['in_match'], game: [['a'], [], 'b'] }, { state: 'in_match', game: 'a,,b' }],
  ['reads a deep list', { state: deepList }, { state: 'in_match' }],
  ['does not read an object as a word', { state: { toString: 1 }, confidence: 1 }, { state: 'menu', confidence: 0 }],
  ['cuts before it trims', { state: `${' '.repeat(64)}in_match`, confidence: 1 }, { state: 'menu', confidence: 1 }],
  ['cuts a word short', { state: `${' '.repeat(63)}in_match`, confidence: 1 }, { state: 'menu', confidence: 0 }],
  ['keeps a later version', { v: '2' }, { v: 2 }],
  ['refuses a version that is no whole number', { v: 2.5 }, { v: 1 }],
  ['reads numeric text', { confidence: '0.7' }, { confidence: 0.7 }],
  ['limits the confidence to 1', { confidence: 5 }, { confidence: 1 }],
  ['does not read a boolean as a number', { confidence: true }, { confidence: 0 }],
  [
    'keeps an unknown game',
    { game: ' A game with a name far too long for a key' },
    { game: 'a game with a name far too long ' },
  ],
  ['keeps a path as session', { sessionId: ' workshop/123/de_map ' }, { sessionId: 'workshop/123/de_map' }],
  ['refuses a session with a colon', { sessionId: 'a:b' }, { sessionId: '' }],
  ['cuts a session', { sessionId: 'x'.repeat(100) }, { sessionId: 'x'.repeat(64) }],
  ['accepts only a boolean for the focus', { focused: 'true' }, {}],
  ['drops unknown fields', { ts: 1, _patternId: 'a', playlist: 'b', more: 1 }, {}],
])('%s', (_case, raw, read) => {
  expect(normalizeReport(raw)).toStrictEqual({ ...EMPTY, ...read });
});

test.each([
  [
    { class: 'MATCH_END', secondsLeft: '12.9' },
    { class: 'match_end', secondsLeft: 12 },
  ],
  [{ class: 'match_end', secondsLeft: 3600.5 }, { class: 'match_end' }],
  [
    { class: 'match_end', secondsLeft: 0 },
    { class: 'match_end', secondsLeft: 0 },
  ],
  [{ class: 'freezetime', secondsLeft: 3 }, undefined],
  ['match_end', undefined],
])('the window %j is read as %j; without a window, the event "window_open" is dropped', (window, read) => {
  const opening = read && { event: 'window_open', window: read };
  expect(normalizeReport({ event: 'window_open', window })).toStrictEqual({ ...EMPTY, ...opening });
  const alone = { event: 'window_close', ...(read && { window: read }) };
  expect(normalizeReport({ event: 'window_close', window })).toStrictEqual({ ...EMPTY, ...alone });
});

test('a report with an unknown state keeps its game, session, event and window, and loses the rest', () => {
  const edge = { sessionId: 'de_dust2', event: 'window_open', window: { class: 'match_end' } };
  expect(normalizeReport({ ...GSI, ...edge })).toStrictEqual({ ...EMPTY, game: 'cs2', ...edge });
  expect(normalizeReport({ ...GSI, state: '' })).toMatchObject({ confidence: 1, source: 'gsi', focused: false });
});

test.each([
  [
    { packVersion: '3', shadow: counts(2, '0', 1) },
    { packVersion: 3, shadow: counts(2, 0, 1) },
  ],
  [{ packVersion: 2 ** 53, shadow: { ...counts(2, 0, 1), samples: 3 } }, {}],
  [{ packVersion: 1.5, shadow: { hits: 1, misses: 1 } }, {}],
  [{ packVersion: 0, shadow: counts(0, 0, 0) }, {}],
  [{ packVersion: -1, shadow: counts(1_000_001, 0, 0) }, {}],
])('the quality %j is read as %j, and only in reports from the screen', (fields, read) => {
  expect(normalizeReport({ ...VISION, ...fields })).toStrictEqual({ ...EMPTY, ...VISION, ...read });
  expect(normalizeReport({ ...VISION, ...fields, source: 'gsi' })).not.toHaveProperty('shadow');
});

test.each([
  ['APEX ', true],
  ['lol', true],
  ['constructor', false],
  [730, false],
])('%j is a known game: %j', (slug, isKnown) => {
  expect(isKnownGame(slug)).toBe(isKnown);
});
