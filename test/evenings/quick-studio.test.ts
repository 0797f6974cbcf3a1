import './paper-world.ts';
import { test } from 'vitest';
import { playMany } from './play-many.ts';
import { playQuickStudioEvening } from './studio-evening.ts';

test(
  'viewers see the hidden OBS when the streamer has gone live, and only then, on many evenings without media data',
  () => playMany(300, playQuickStudioEvening),
  Infinity,
);
