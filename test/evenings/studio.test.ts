import './paper-world.ts';
import { test } from 'vitest';
import { playMorningEvening } from './morning-evening.ts';
import { playOtherSizeEvening } from './other-size-evening.ts';
import { type OtherWay, playOtherWayEvening } from './other-way-evening.ts';
import { playMany, playOne } from './play-many.ts';
import { playStudioEvening } from './studio-evening.ts';
import { playTakenBackEvening } from './taken-back-evening.ts';

test(
  'the studio of the app is on air when the streamer has asked for it, and only then',
  () => playMany(60, playStudioEvening),
  Infinity,
);

test.each<[string, OtherWay]>([
  ['the phone, with which this PC turns the relay off,', { goLiveOn: 'the phone' }],
  ['the phone, whose settings say that the relay is off,', { goLiveOn: 'the phone', isRelayUntold: true }],
  ['the phone, after which the service fails for a while,', { goLiveOn: 'the phone', moodAfterwards: 'failing' }],
  ['the phone, which has just turned the relay off,', { goLiveOn: 'the phone', isRelayOff: true }],
  ['the page, which has just turned the relay off,', { goLiveOn: 'the page', isRelayOff: true }],
  ['the studio pane, just after that,', { goLiveOn: 'the studio pane', isRelayOff: true }],
  ['the page, which has turned the relay off on air,', { goLiveOn: 'the page', isLive: true, isRelayOff: true }],
  ['the page, just after that, over a slow line,', { goLiveOn: 'the page', isRelayOff: true, isServiceSlow: true }],
  ['the page, just after an "End for everyone",', { goLiveOn: 'the page', isLive: true, isEnded: true }],
])('a Go Live on %s counts', (_where, way) => playOne(playOtherWayEvening(way)));

test.each([
  ['once the studio is warm again', { isStudioWarm: true, pauseMs: 20_000 }],
  ['just after it', { isStudioWarm: true, pauseMs: 400 }],
  ['without a warm studio', { isStudioWarm: false, pauseMs: 20_000 }],
])('a broadcast of an OBS in another size does not hold up the next Go Live %s', (_when, evening) =>
  playOne(playOtherSizeEvening(evening)),
);

test.each([
  ['while the studio starts', false],
  ['while it waits for its turn', true],
])('a Go Live that the phone takes back %s leaves nothing behind', (_when, isInLine) =>
  playOne(playTakenBackEvening({ isInLine })),
);

test('a Go Live counts while the media process starts again after a night', () => playOne(playMorningEvening));
