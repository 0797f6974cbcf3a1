import { expect, test } from 'vitest';
import { restoreMainBounds } from './main-bounds.ts';

const DISPLAY = { x: 0, y: 0, width: 1920, height: 1040 };
const saved = { x: 100, y: 50, width: 800, height: 600, maximized: false };

test.each([
  ['nothing', undefined, { width: 1280, height: 800 }],
  ['a size that is no number', { ...saved, width: '800' }, { width: 1280, height: 800 }],
  [
    'too small a size',
    { ...saved, width: 200.4, height: 100 },
    { width: 360, height: 480, maximized: false, position: { x: 100, y: 50 } },
  ],
  ['no position', { width: 800, height: 600, maximized: true }, { width: 800, height: 600, maximized: true }],
  [
    'one visible column',
    { ...saved, x: 1919 },
    { width: 800, height: 600, maximized: false, position: { x: 1919, y: 50 } },
  ],
  ['a display that is gone', { ...saved, x: 1920 }, { width: 800, height: 600, maximized: false }],
  ['a place just above the display', { ...saved, y: -600 }, { width: 800, height: 600, maximized: false }],
])('restores a window that was saved with %s', (_name, bounds, expected) => {
  expect(restoreMainBounds(bounds, () => [DISPLAY])).toEqual(expected);
});

test('a window is centred when the displays cannot be read', () => {
  const fail = () => {
    throw new Error('no displays');
  };
  expect(restoreMainBounds(saved, fail)).toEqual({ width: 800, height: 600, maximized: false });
});
