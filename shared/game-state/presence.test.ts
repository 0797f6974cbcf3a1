import { expect, test } from 'vitest';
import {
  foregroundIsGame,
  gameForProcess,
  looksLikeAProcessList,
  parsePresenceOutput,
  presenceFloorReading,
  presenceReading,
  PRESENCE_GAMES,
} from './presence.ts';

test.each([
  ['CS2.EXE', 'cs2'],
  ['League of Legends\r', 'lol'],
  ['r5apex_dx12', 'apex'],
  [`${' '.repeat(61)}cs2`, 'cs2'],
  [`${' '.repeat(62)}cs2`, ''],
  ['C:\\Games\\cs2.exe', ''],
  ['cs2.exe.exe', ''],
  ['LeagueClient', ''],
  ['constructor', ''],
  [' ', ''],
])('the process %j is the game %j', (name, game) => {
  expect(gameForProcess(name)).toBe(game);
});

test.each([
  [['chrome', 'cs2', 'steam'], 'cs2'],
  [['r5apex_dx12', 'cs2'], 'cs2'],
  [['r5apex', 'League of Legends'], 'lol'],
  [['r5apex', 'Overwatch'], 'overwatch'],
  [['DeadByDaylight-Win64-Shipping', 'Marvel-Win64-Shipping'], 'marvel_rivals'],
  [['steam'], ''],
  [[...Array<string>(4095).fill(''), 'cs2'], 'cs2'],
  [[...Array<string>(4096).fill(''), 'cs2'], ''],
])('with the processes %j, the game to report is %j', (names, game) => {
  expect(parsePresenceOutput(names.join('\r\n'))).toBe(game);
  if (names.length < 9) expect(parsePresenceOutput(names.toReversed().join('\n'))).toBe(game);
});

test('games whose own data a detector reads come first, and each game is listed once', () => {
  expect(PRESENCE_GAMES).toEqual(['cs2', 'dota2', 'fortnite', 'lol', 'overwatch', 'marvel_rivals', 'dbd', 'apex']);
});

test.each([
  ['a\n'.repeat(8), true],
  ['a\n \r\n'.repeat(7), false],
  ['', false],
])('%j is a list of processes: %j', (stdout, isList) => {
  expect(looksLikeAProcessList(stdout)).toBe(isList);
});

test.each([
  ['VESK-FG:r5apex_dx12\r\n', ' APEX ', true],
  ['a warning\n  VESK-FG:Overwatch\nVESK-FG:cs2', 'overwatch', true],
  ['VESK-FG:', 'apex', false],
  ['VESK-FG:chrome', 'apex', false],
  ['vesk-fg:r5apex', 'apex', null],
  ['', 'apex', null],
  [null, 'apex', null],
  ['VESK-FG:r5apex', '', null],
])('the output %j tells whether %j is in front: %j', (stdout, game, answer) => {
  expect(foregroundIsGame(stdout, game)).toBe(answer);
});

test('the service gets readings from the process list only for games whose own data nothing reads', () => {
  const running = { v: 1, state: 'running', source: 'presence' };
  expect(presenceReading(' Fortnite ')).toStrictEqual({ ...running, game: 'fortnite', confidence: 1 });
  expect(presenceReading('cs2.exe')).toBeNull();
  expect(presenceFloorReading('lol', true)).toBeNull();
  expect(presenceFloorReading('apex')).toStrictEqual({ ...running, game: 'apex', confidence: 0 });
  expect(presenceFloorReading('apex', false)).toStrictEqual({
    ...running,
    game: 'apex',
    confidence: 0,
    focused: false,
  });
});
