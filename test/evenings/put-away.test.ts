import './paper-world.ts';
import { test } from 'vitest';
import { playMany } from './play-many.ts';
import { playPutAwayEvening } from './studio-evening.ts';

test(
  'whatever crashes on evenings without media data, nothing hidden or muted comes back',
  () => playMany(300, playPutAwayEvening),
  Infinity,
);
