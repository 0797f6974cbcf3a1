import './paper-world.ts';
import { test } from 'vitest';
import { playOutageEvening } from './outage-evening.ts';
import { playMany, playOne } from './play-many.ts';
import { playQuietHours } from './quiet-hours.ts';

test(
  'viewers see only the broadcast that was asked for, with no broken picture and no needless gap',
  () => playMany(60),
  Infinity,
);

test(
  'a broadcast goes on when its relays and the service fail together',
  () => playMany(60, playOutageEvening),
  Infinity,
);

test('memory, timers and listeners do not grow in hours without an event', () => playOne(playQuietHours), 120_000);
