import './paper-world.ts';
import { test } from 'vitest';
import { type Journey, playJourneyEvening } from './journey-evening.ts';
import { playOutageEvening } from './outage-evening.ts';
import { playMany, playOne } from './play-many.ts';
import { playQuietHours } from './quiet-hours.ts';

test(
  'viewers see only what the streamer has asked for, without broken pictures or needless gaps',
  () => playMany(60),
  Infinity,
);

test(
  'a broadcast continues when its relays and the service fail at the same time',
  () => playMany(60, playOutageEvening),
  Infinity,
);

const TUNNEL = [
  ['the phone loses its connection', 40],
  ['the phone is connected again', 20],
] as const;

test.each<[string, Journey]>([
  [
    'the card once while the phone is in a tunnel',
    {
      steps: [['the phone starts', 5], ['Go Live', 25], ...TUNNEL],
      seen: [['the phone'], ['the card', 45], ['the phone']],
    },
  ],
  [
    'the card once while the phone that the studio shows is in a tunnel',
    {
      steps: [['the phone starts', 5], ['the studio starts', 5], ['Go Live', 25], ...TUNNEL],
      seen: [['the studio'], ['the card', 45], ['the studio']],
    },
  ],
  [
    'the phone at once after a streamer has left home, though its picture is smaller than that of OBS',
    {
      steps: [
        ['OBS starts', 20],
        ['the phone starts', 20],
        ['OBS stops', 60],
      ],
      seen: [['OBS'], ['the phone']],
    },
  ],
  [
    'OBS soon after a streamer who has come home ends the phone, and the phone again once it is back',
    {
      steps: [
        ['the phone starts', 5],
        ['Go Live', 20],
        ['OBS starts', 20],
        ['the phone stops', 60],
        ['the phone starts', 40],
      ],
      seen: [['the phone'], ['the card', 10], ['OBS', 65], ['the phone']],
    },
  ],
  [
    'the card for half a minute after the streamer has stopped the stream in OBS, and then nothing',
    {
      steps: [
        ['OBS starts', 30],
        ['OBS stops', 60],
      ],
      seen: [['OBS'], ['the card', 31], ['nothing']],
    },
  ],
  [
    'the phone if it comes within half a minute after the streamer has stopped the stream in OBS',
    {
      steps: [
        ['OBS starts', 30],
        ['OBS stops', 20],
        ['the phone starts', 60],
      ],
      seen: [['OBS'], ['the card'], ['the phone']],
    },
  ],
])('viewers see %s', (_what, journey) => playOne(playJourneyEvening(journey)));

test(
  'the app needs no more memory, timers and listeners after hours in which nothing happens',
  () => playOne(playQuietHours),
  120_000,
);
