import { expect, test } from 'vitest';
import { makeConfirm, type ConfirmOptions } from './vision-confirm.ts';

/**
 * Each second has a digit, which tells how well the picture matches a banner, and a letter for the expected state, such
 * as "c" for "confirmed". A capital "C" marks the moment of the confirmation.
 */
test.each<[string, ConfirmOptions | undefined, string, string]>([
  ['three of five', { need: 3, of: 5 }, '9 0 9 0 9 9', 'a a a a C c'],
  ['the first hit has left the window', { need: 3, of: 5 }, '9 0 0 0 9 9 9', 'a a a a a a C'],
  [
    'a banner fades slowly, and can not come back at once',
    { need: 2, of: 3, refractoryMs: 5000 },
    '9 5 8 7 3 9 9 0 0 9 9',
    'a a C c r r r r r a C',
  ],
  ['hits during the pause do not count later', { need: 2, refractoryMs: 3000 }, '9 9 0 9 9 9 9', 'a C r r r a C'],
  ['without options', undefined, '7 8 7 6 8', 'i C c r C'],
  ['the exit score is never above the entry score', { enterAt: 0.5, exitAt: 0.9 }, '5 6 5', 'C c r'],
  ['a window with fewer frames than are needed', { need: 2, of: 1 }, '9 0 9 9', 'a a a C'],
])('%s', (_, options, scores, states) => {
  const machine = makeConfirm(options);
  const seen = scores.split(' ').map((score, second) => {
    const { state, rising } = machine.push(Number(score) / 10, second * 1000);
    return rising ? state.charAt(0).toUpperCase() : state.charAt(0);
  });
  expect(seen.join(' ')).toBe(states);
});
