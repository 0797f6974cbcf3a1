import { expect, test } from 'vitest';
import {
  _normalize,
  getCanvasSpec,
  isKnownCanvas,
  listCanvasSpecs,
  maxCanvasResolution,
  parseResolution,
} from './canvas-specs.ts';

const landscape = { id: 'landscape', width: 1920, height: 1080 };
const portrait = { id: 'portrait', width: 1080, height: 1920 };

test.each([
  ['1280x720', { width: 1280, height: 720 }],
  ['1280X720', { width: 1280, height: 720 }],
  [' 1280 x 720 ', { width: 1280, height: 720 }],
  ['1280x720p30', null],
  ['0x720', null],
  ['1280x0', null],
  ['-1280x720', null],
  ['1280.5x720', null],
  ['1280', null],
  ['', null],
  [1280, null],
  [null, null],
])('the resolution %j reads as %j', (text, size) => {
  expect(parseResolution(text)).toEqual(size);
});

test('a registry replaces a canvas in its place, adds new ones and cannot touch the default canvas', () => {
  const registry = [
    { id: 'landscape', width: 2560, height: 1440, label: 'Mine' },
    { canvas_id: 'no-id' },
    null,
    { id: 'square', width: '1080', crop_anchor: 'top' },
  ];
  expect(listCanvasSpecs(registry)).toMatchObject([
    { id: 'landscape', width: 2560, height: 1440, label: 'Mine' },
    portrait,
    { id: 'square', label: 'square', aspect: '16:9', width: 1920, height: 1080, mode: 'crop', cropAnchor: 'top' },
  ]);
  expect(getCanvasSpec('landscape', registry)).toMatchObject(landscape);
  expect(getCanvasSpec('square', registry)).toMatchObject({ id: 'square' });
  expect(isKnownCanvas('square', registry)).toBe(true);
  expect(isKnownCanvas('square')).toBe(false);
  expect(listCanvasSpecs('not a list')).toMatchObject([landscape, portrait]);
  expect(_normalize({ canvas_id: 7 })).toMatchObject({ id: '7', label: '7' });
});

test.each([
  ['portrait', portrait],
  ['no such canvas', landscape],
  ['', landscape],
  [null, landscape],
  [undefined, landscape],
])('the canvas %j is %j', (id, spec) => {
  expect(getCanvasSpec(id)).toMatchObject(spec);
});

test('callers get copies of the built-in canvases', () => {
  Object.assign(getCanvasSpec('landscape'), { width: 1 });
  Object.assign(listCanvasSpecs()[1] ?? {}, { width: 1 });
  expect(listCanvasSpecs()).toMatchObject([landscape, portrait]);
});

test.each([
  [[{ resolution: '1280x720' }, {}, null], { width: 1920, height: 1080 }],
  [[{ resolution: '2560x1440' }, { resolution: '1080x1920' }], { width: 2560, height: 1920 }],
  ['not a list', { width: 1920, height: 1080 }],
])('the canvas for %j is %j', (destinations, size) => {
  expect(maxCanvasResolution(destinations)).toEqual(size);
});
