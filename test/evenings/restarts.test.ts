import './paper-world.ts';
import { test } from 'vitest';
import { playMany } from './play-many.ts';
import { playRestartsEvening } from './restarts-evening.ts';

test(
  "after restarts of the app, viewers see new streams of the streamer's OBS, and no stream that is over",
  () => playMany(60, playRestartsEvening),
  Infinity,
);
