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
  ['on the phone, which makes this PC turn the relay off,', { goLiveOn: 'the phone' }],
  ['on the phone, while the settings say that the relay is off,', { goLiveOn: 'the phone', isRelayUntold: true }],
  ['on the phone, after which the service fails for a while,', { goLiveOn: 'the phone', moodAfterwards: 'failing' }],
  ['on the phone, just after the relay was turned off,', { goLiveOn: 'the phone', isRelayOff: true }],
  ['on the page, just after the relay was turned off,', { goLiveOn: 'the page', isRelayOff: true }],
  ['in the studio pane, just after the relay was turned off,', { goLiveOn: 'the studio pane', isRelayOff: true }],
  [
    'on the page, just after the relay was turned off on air,',
    { goLiveOn: 'the page', isLive: true, isRelayOff: true },
  ],
  [
    'on the page, just after the relay was turned off, with a slow service,',
    { goLiveOn: 'the page', isRelayOff: true, isServiceSlow: true },
  ],
  ['on the page, just after an "End for everyone",', { goLiveOn: 'the page', isLive: true, isEnded: true }],
])('a Go Live %s shows the picture to viewers', (_where, way) => playOne(playOtherWayEvening(way)));

test.each([
  ['once the studio is warm again', { isStudioWarm: true, pauseMs: 20_000 }],
  ['just after that broadcast', { isStudioWarm: true, pauseMs: 400 }],
  ['without a warm studio', { isStudioWarm: false, pauseMs: 20_000 }],
])('a broadcast of an OBS in another size does not hold up the next Go Live %s', (_when, evening) =>
  playOne(playOtherSizeEvening(evening)),
);

test.each([
  ['while the studio starts', false],
  ['while it waits for the end of another launch', true],
])('a Go Live that the phone takes back %s leaves nothing behind', (_when, isInLine) =>
  playOne(playTakenBackEvening({ isInLine })),
);

test('a Go Live shows the picture although the media process dies just after a night of sleep', () =>
  playOne(playMorningEvening));
