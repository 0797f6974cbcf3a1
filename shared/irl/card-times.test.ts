import { expect, test } from 'vitest';
import { cardSec, otherSizeSec, type Loss } from './card-times.ts';

test.each<[loss: Loss, isGoLiveOrdered: boolean, graceSec: number, otherSize: number, over: number]>([
  ['lost', false, 300, 30, 300],
  ['lost', true, 300, 30, 300],
  ['lost', true, 10, 10, 10],
  ['stopped in OBS', false, 300, 0, 30],
  ['stopped in OBS', false, 10, 0, 10],
  ['stopped in OBS', true, 300, 0, 300],
  ['turned off', true, 300, 0, 0],
])(
  'after a source was %s (Go Live: %s, grace: %s s), another size may come after %s s, and the end after %s s',
  (loss, isGoLiveOrdered, graceSec, otherSize, over) => {
    expect(otherSizeSec(loss !== 'lost', graceSec)).toBe(otherSize);
    expect(cardSec(loss, graceSec, isGoLiveOrdered)).toBe(over);
  },
);
