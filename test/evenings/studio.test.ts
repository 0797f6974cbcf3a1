import './paper-world.ts';
import { test } from 'vitest';
import { playPressedAgainEvening, playWithoutScenesEvening } from './go-live-evenings.ts';
import { playMorningEvening } from './morning-evening.ts';
import { playOtherSizeEvening } from './other-size-evening.ts';
import { type OtherWay, playOtherWayEvening } from './other-way-evening.ts';
import { playMany, playOne } from './play-many.ts';
import { playStudioEvening } from './studio-evening.ts';
import { type PhoneGoLive, playTakenBackEvening } from './taken-back-evening.ts';

test(
  'viewers see the hidden OBS when the streamer has gone live, and only then',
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
])('viewers see the picture after a Go Live %s', (_where, way) => playOne(playOtherWayEvening(way)));

test.each([
  ['once the studio is warm again', { isStudioWarm: true, pauseMs: 20_000 }],
  ['just after that broadcast', { isStudioWarm: true, pauseMs: 400 }],
  ['without a warm studio', { isStudioWarm: false, pauseMs: 20_000 }],
])('after a broadcast in which OBS had another picture size, the next Go Live %s works at once', (_when, evening) =>
  playOne(playOtherSizeEvening(evening)),
);

test.each<[string, PhoneGoLive]>([
  ['stands if it comes while the studio starts', { isInLine: false }],
  ['stands if it has to wait for the end of another launch', { isInLine: true }],
  ['ends if the phone takes it back while the studio starts', { isInLine: false, takenBackAfterMs: 5000 }],
  ['ends if the phone takes it back before anything is on air', { isInLine: false, takenBackAfterMs: 10_000 }],
  ['ends if the phone takes it back while another launch ends', { isInLine: true, takenBackAfterMs: 5000 }],
])('a Go Live on the phone, with its recording, %s', (_when, goLive) => playOne(playTakenBackEvening(goLive)));

test.each([
  [
    'pressed twice while the studio hangs shows the studio, even if it is pressed on the phone too',
    playPressedAgainEvening,
  ],
  ['without any scenes shows the phone', playWithoutScenesEvening],
])('a Go Live %s', (_when, evening) => playOne(evening));

test('viewers see the picture after a Go Live even if the media process crashes soon after the PC has woken up', () =>
  playOne(playMorningEvening));
