import { expect, test } from 'vitest';
import { phaseToReading } from './lcu-parse.ts';

const READ = { v: 1, game: 'lol', confidence: 1, source: 'lcu', sessionId: '' };
const ENDED = { state: 'post_match', event: 'window_open', window: { class: 'match_end' } };

test.each([
  ['INPROGRESS', { state: 'in_match' }],
  [' Lobby ', { state: 'menu' }],
  ['ChampSelect', { state: 'pre_match' }],
  ['EndOfGame', ENDED],
  ['None', { state: 'None' }],
  ['constructor', { state: 'constructor' }],
  [`${' '.repeat(63)}Lobby`, { state: 'L' }],
])('the phase %j without an earlier phase', (phase, read) => {
  expect(phaseToReading(phase, '', 0)).toStrictEqual({ ...READ, ...read });
});

test.each([undefined, null, 7, ['InProgress'], '', ' '.repeat(64) + 'Lobby'])('%j gives no reading', (phase) => {
  expect(phaseToReading(phase, '', 1)).toBeNull();
});

test('the three phases of one end screen open one break', () => {
  const phases = ['InProgress', 'WaitingForStats', 'PreEndOfGame', 'endofgame', 'EndOfGame', 'Lobby', 'EndOfGame'];
  const opened = phases.map((phase, index) => phaseToReading(phase, phases[index - 1], 1)?.event);
  expect(opened.map(Boolean)).toEqual([false, true, false, false, false, false, true]);
});

test.each([
  [1.5, { ts: 1.5 }],
  [0, {}],
  [-1, {}],
  [Infinity, {}],
])('a reading at the time %s', (atMs, read) => {
  expect(phaseToReading('Lobby', '', atMs)).toStrictEqual({ ...READ, state: 'menu', ...read });
});
