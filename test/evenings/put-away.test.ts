import './paper-world.ts';
import { test } from 'vitest';
import { playMany } from './play-many.ts';
import { playPutAwayEvening } from './studio-evening.ts';

test(
  'viewers neither see nor hear again what the streamer has hidden or muted, whatever crashes on evenings without media data',
  () => playMany(300, playPutAwayEvening),
  Infinity,
);
