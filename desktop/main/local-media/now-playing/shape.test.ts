import { expect, test } from 'vitest';
import { humanizeAppId } from './app-name.ts';
import { shapeArt, shapeSessions, shapeSnapshot } from './shape.ts';

test.each([
  ['SPOTIFY.EXE', 'Spotify'],
  ['stream.vesk.desktop', 'Vesk.Stream'],
  ['musicbee2.exe', 'Musicbee2'],
  ['my-hifi_player.App.com', 'My Hifi Player App'],
  ['Acme.SpotifyMusic_zpd!App', 'Spotify Music'],
  ['...!App', '!App'],
  [' constructor ', 'Constructor'],
  ['  ', ''],
])('the application id %j is shown as %j', (id, name) => {
  expect(humanizeAppId(id)).toBe(name);
});

test('a player is listed once, and a player without an id is not listed', () => {
  const player = { id: ' a ', status: 'PLAYING', can: { play: 1 } };
  const can = { play: true, pause: false, next: false, previous: false, seek: false };
  const row = { id: 'a', appName: 'A', status: 'playing', isCurrent: true, can };
  expect(shapeSessions({ currentId: 'a', sessions: [player, { ...player, status: 'Paused' }, {}, null] })).toEqual([
    row,
  ]);
  expect(shapeSessions({ currentId: 'A', sessions: player })).toEqual([{ ...row, isCurrent: false }]);
});

const NOW = 1_700_000_000_000;
const ago = (seconds: number) => NOW - seconds * 1000;

test.each([
  ['reported just now', { position: 12.5, positionAt: NOW, duration: 60 }, [12.5, 60]],
  ['reported a while ago', { position: 2, positionAt: ago(30), duration: 60 }, [32, 60]],
  ['reported for another song', { position: 2, positionAt: ago(90), duration: 60 }, [2, 60]],
  ['of a live stream', { position: 2, positionAt: ago(90), duration: -0.000001 }, [92, null]],
  ['of a paused player', { status: 'Paused', position: 2, positionAt: ago(30), duration: 60 }, [2, 60]],
  ['never reported, which Windows dates 1601', { position: 0, positionAt: -11_644_473_600_000, duration: 60 }, [0, 60]],
  ['that makes no sense', { position: -1, positionAt: NOW, duration: 'long' }, [null, null]],
])('a position %s', (_case, snap, expected) => {
  const { position, duration } = shapeSnapshot({ id: 'a', status: 'Playing', ...snap }, NOW) ?? expect.fail();
  expect([position, duration]).toEqual(expected);
});

test.each([
  ['the largest possible cover', { b64: 'x'.repeat(102_400), mime: 'IMAGE/JPEG' }, 'image/jpeg'],
  ['a cover that is too large', { b64: 'x'.repeat(102_401), mime: 'image/jpeg' }, undefined],
  ['a cover of a type that pages do not show', { b64: 'x', mime: 'image/tiff' }, 'image/png'],
  ['no cover', { b64: '' }, undefined],
])('the type of %s', (_case, reply, type) => {
  expect(shapeArt(reply)?.artMime).toBe(type);
});
