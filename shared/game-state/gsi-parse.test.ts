import { expect, test } from 'vitest';
import { parseGsi } from './gsi-parse.ts';

const READ = { v: 1, confidence: 1, source: 'gsi', sessionId: '' };
const opening = (state: string, windowClass: string, secondsLeft?: number) => ({
  state,
  event: 'window_open',
  window: { class: windowClass, ...(secondsLeft !== undefined && { secondsLeft }) },
});
const deep = (value: string) => JSON.parse(`${'['.repeat(100_000)}${value}${']'.repeat(100_000)}`) as unknown;

test.each([
  [undefined, 'menu'],
  [null, 'menu'],
  ['x', 'unreadable'],
  [{}, 'unreadable'],
  [[], 'unreadable'],
  [{ game_state: 'DOTA_GAMERULES_STATE_PRE_GAME' }, 'unreadable'],
  [{ phase: 'LIVE' }, 'in_match'],
  [{ phase: `${' '.repeat(63)}live` }, 'l'],
  [{ phase: ' '.repeat(64) + 'live' }, 'unreadable'],
  [{ phase: 'FreezeTime' }, 'FreezeTime'],
  [{ phase: 'constructor' }, 'constructor'],
  [{ phase: 'x'.repeat(100) }, 'x'.repeat(64)],
  [{ phase: { toString: 1 } }, '[an object]'],
])('CS2 with the map %j is in the state %s', (map, state) => {
  expect(parseGsi({ provider: { appid: 730 }, map })).toStrictEqual({ ...READ, game: 'cs2', state });
});

test.each([
  ['gameover', opening('post_match', 'match_end')],
  [['gameover'], opening('post_match', 'match_end')],
  [deep('"gameover"'), opening('post_match', 'match_end')],
  ['intermission', opening('halftime', 'halftime')],
])('the phase opens a break', (phase, read) => {
  // The game repeats its report while nothing changes, so equal reports must give equal results.
  for (const _ of [1, 2]) {
    expect(parseGsi({ provider: { appid: 730 }, map: { phase } })).toStrictEqual({ ...READ, game: 'cs2', ...read });
  }
});

test.each([
  ['34.8', 34],
  [99_999, 99_999],
  [[34], 34],
  [0.5, undefined],
  [-3, undefined],
  ['1e999', undefined],
  [[true], undefined],
  [[5, 5], undefined],
  [{ valueOf: 1 }, undefined],
  [undefined, undefined],
])('a warmup that ends in %j leaves %j s', (phase_ends_in, secondsLeft) => {
  const payload = { provider: { appid: 730 }, map: { phase: 'warmup' }, phase_countdowns: { phase_ends_in } };
  const read = secondsLeft ? opening('pre_match', 'pre_match', secondsLeft) : { state: 'pre_match' };
  expect(parseGsi(payload)).toStrictEqual({ ...READ, game: 'cs2', ...read });
});

test.each([
  ['dota_gamerules_state_post_game', opening('post_match', 'match_end')],
  ['DOTA_GAMERULES_STATE_PRE_GAME', { state: 'pre_match' }],
  ['DOTA_GAMERULES_STATE_INIT', { state: 'DOTA_GAMERULES_STATE_INIT' }],
])('Dota 2 in %s', (game_state, read) => {
  const payload = { provider: { appid: 570 }, map: { game_state }, phase_countdowns: { phase_ends_in: 9 } };
  expect(parseGsi(payload)).toStrictEqual({ ...READ, game: 'dota2', ...read });
});

test.each([
  [{ matchid: 7_700_000_001, name: 'start' }, '7700000001'],
  [{ matchid: 0, name: 'workshop/1/de_map' }, 'workshop/1/de_map'],
  [{ matchid: 'x'.repeat(100) }, 'x'.repeat(64)],
])('the session of the map %j is %s', (map, sessionId) => {
  expect(parseGsi({ provider: { appid: 570 }, map })).toMatchObject({ sessionId });
});

test.each([
  ['730', 'cs2'],
  [' 570 ', 'dota2'],
  [['730'], 'cs2'],
  [deep('730'), 'cs2'],
  [440, undefined],
  [{ valueOf: 1 }, undefined],
  [undefined, undefined],
])('the app id tells which game it is', (appid, game) => {
  expect(parseGsi({ provider: { appid } })?.game).toBe(game);
});

test.each([null, [], 'text', { provider: 'Counter-Strike' }, {}])('%j comes from no game', (payload) => {
  expect(parseGsi(payload)).toBeNull();
});
