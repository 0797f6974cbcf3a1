import { expect, test } from 'vitest';
import { cardSec, otherSizeSec, type Loss } from './card-times.ts';

test.each<[loss: Loss, isGoLiveOrdered: boolean, graceSec: number, otherSize: number, newer: number, over: number]>([
  ['lost', false, 300, 30, 5, 300],
  ['lost', true, 300, 30, 5, 300],
  ['lost', true, 10, 10, 5, 10],
  ['lost', true, 0, 0, 0, 0],
  ['stopped in OBS', false, 300, 0, 0, 30],
  ['stopped in OBS', false, 10, 0, 0, 10],
  ['stopped in OBS', true, 300, 0, 0, 300],
  ['turned off', true, 300, 0, 0, 0],
])(
  'after a source was %s (Go Live: %s, grace: %s s), another size may come after %s s, or %s s if it is newer, and the end after %s s',
  (loss, isGoLiveOrdered, graceSec, otherSize, newer, over) => {
    expect(otherSizeSec(loss !== 'lost', false, graceSec)).toBe(otherSize);
    expect(otherSizeSec(loss !== 'lost', true, graceSec)).toBe(newer);
    expect(cardSec(loss, graceSec, isGoLiveOrdered)).toBe(over);
  },
);
