import { expect, test } from 'vitest';
import { shouldRehideOnRefocus } from './refocus-guard.ts';

test.each([
  [false, 0, 10_000, false],
  [true, 0, 10_000, true],
  [true, 8001, 10_000, false],
  [true, 8000, 10_000, true],
  [true, 11_000, 10_000, false],
])('OBS window open: %s, since %i ms; a focus at %i ms hides it: %s', (open, openedAt, now, expected) => {
  expect(shouldRehideOnRefocus(open, openedAt, now)).toBe(expected);
});
