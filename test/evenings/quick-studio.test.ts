import './paper-world.ts';
import { test } from 'vitest';
import { playMany } from './play-many.ts';
import { playQuickStudioEvening } from './studio-evening.ts';

test(
  'the studio is on air when it was asked for, and only then, on very many evenings without media data',
  () => playMany(300, playQuickStudioEvening),
  Infinity,
);
