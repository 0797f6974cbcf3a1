import './paper-world.ts';
import { test } from 'vitest';
import { playOutageEvening } from './outage-evening.ts';
import { playMany, playOne } from './play-many.ts';
import { playQuietHours } from './quiet-hours.ts';

test(
  'only what was asked for is on air, unbroken, and never missed for longer than has to be',
  () => playMany(60),
  Infinity,
);

test(
  'a broadcast outlives its relays also when the service is gone with them',
  () => playMany(60, playOutageEvening),
  Infinity,
);

test('quiet hours leave nothing behind', () => playOne(playQuietHours), 120_000);
