import { expect, test } from 'vitest';
import { nextStep, type Situation } from './next-step.ts';
import { studioWish } from './wish.ts';

const HD = { width: 1920, height: 1080, fps: 30 };
const SMALL = { width: 1280, height: 720, fps: 30 };

const QUIET: Situation = {
  isDesired: false,
  video: HD,
  studioVideo: undefined,
  isOnAir: false,
  isGoLiveOrdered: false,
  streamerObs: 'absent',
  isObsSending: false,
  obsAtLaunch: true,
  isTurnedOff: false,
  isPostponed: false,
};
const UP = { studioVideo: HD };
const ON_AIR = { ...UP, isOnAir: true, isGoLiveOrdered: true };
const OWN_OBS = { isOnAir: true, streamerObs: 'publishing', isObsSending: true } as const;
const STOPPED_OBS = { ...OWN_OBS, isOnAir: false, streamerObs: 'off air' } as const;

test.each<[string, Partial<Situation>, string]>([
  ['nothing is wanted', {}, 'none'],
  ['the service wants a studio', { isDesired: true }, 'arm'],
  ["the service wants a studio while the streamer's OBS is on air", { isDesired: true, ...OWN_OBS }, 'none'],
  [
    'the service wants a studio while a Go Live waits for the phone',
    { isDesired: true, isGoLiveOrdered: true },
    'none',
  ],
  ['the streamer’s OBS, for which the studio had ended, is gone', { isPostponed: true }, 'arm'],
  ['the broadcast of an OBS that still sends was stopped', { isPostponed: true, ...STOPPED_OBS }, 'none'],
  [
    'the broadcast was stopped after OBS had crashed',
    { isPostponed: true, ...STOPPED_OBS, isObsSending: false },
    'arm',
  ],
  ['the studio was postponed, but was turned off by the streamer', { isPostponed: true, isTurnedOff: true }, 'none'],
  ['a warm studio for previews', UP, 'none'],
  ["the streamer's OBS goes on air beside a warm studio", { ...UP, ...OWN_OBS, isDesired: true }, 'stop streamer-obs'],
  ["the streamer's OBS joins a studio on air", { ...ON_AIR, streamerObs: 'publishing' }, 'none'],
  ['no warm studio is wanted', { ...UP, obsAtLaunch: false }, 'stop reconcile:studio-off:obs-at-launch-off'],
  ['the studio was turned off', { ...UP, isTurnedOff: true }, 'stop reconcile:studio-off:user-stopped'],
  ['no studio is wanted, but it is on air', { ...ON_AIR, obsAtLaunch: false, isTurnedOff: true }, 'none'],
  ['another size on air, for a studio that the service does not want', { ...ON_AIR, video: SMALL }, 'none'],
  ['another size on air', { ...ON_AIR, isDesired: true, video: SMALL }, 're-arm reconcile:res-changed'],
  ['another size for a warm studio', { ...UP, video: SMALL }, 're-arm reconcile:res-changed-warm'],
])('decides the next step: %s', (_case, change, expected) => {
  expect(Object.values(nextStep({ ...QUIET, ...change })).join(' ')).toBe(expected);
});

test.each([
  [{}, HD],
  [
    { width: 1920, height: 1080, streamOrientation: 'portrait' },
    { width: 1080, height: 1920, fps: 30 },
  ],
  [
    { width: 1080, height: 1920, fps: 60 },
    { width: 1920, height: 1080, fps: 60 },
  ],
  [
    { width: 1080, height: 1920, streamOrientation: 'auto' },
    { width: 1080, height: 1920, fps: 30 },
  ],
  [{ width: 'abc', height: 0 }, HD],
])('the shared settings %j ask for this picture', (shared, video) => {
  expect(studioWish(shared).video).toEqual(video);
});
