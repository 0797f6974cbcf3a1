import { expect, test } from 'vitest';
import { normalizeSeekSeconds, normalizeVerb, volumePctToLevel } from './arguments.ts';
import { matchAudioSession } from './mixer.ts';

const row = (pid: number, name: string, path = '', state = 0) => ({ pid, name, path, volume: 1, state });

test.each([
  ['the process that makes sound', 'Spotify.exe', [row(1, 'Spotify'), row(2, 'spotify', '', 1)], 2],
  ['a process without a name, by its program file', 'vlc.exe', [row(1, '', 'C:\\VLC\\VLC.EXE')], 1],
  ['an app from the store', 'SpotifyAB.SpotifyMusic_zpdnekdrzrea0!Spotify', [row(1, 'Spotify')], 1],
  ['not another program with a longer name', 'music.exe', [row(1, 'musicbee')], undefined],
  ['not the system sounds', 'a.exe', [row(0, 'a')], undefined],
  ['nothing for a player without an id', '', [row(1, '')], undefined],
])('finds a player in the mixer: %s', (_case, id, rows, pid) => {
  expect(matchAudioSession(id, rows)?.pid).toBe(pid);
});

test.each([
  [normalizeVerb, [' Prev ', 'skip', 'PLAY', 'stop', null], ['previous', 'next', 'play', undefined, undefined]],
  [normalizeSeekSeconds, [-2, '12.5', 90_000, 'soon', {}], [0, 12.5, 86_400, undefined, undefined]],
  [volumePctToLevel, [24.5, 150, -5, null, undefined], [0.25, 1, 0, 0, undefined]],
])('reads values with %o', (read, given, expected) => {
  expect(given.map((value) => read(value))).toEqual(expected);
});
