/*
 * Turns hand-made parsed items into a scene with `toVeskScene` and checks size and position, the
 * kind of content, the stacking order and the ids. Items pass through in order: one without
 * content or size is skipped, the others are scaled to the service's canvas and numbered from 1.
 * Unless a test turns it off, a camera is placed first with z 0, so it appears in the expected
 * lists and occupies the id "camera".
 */
import { expect, test } from 'vitest';
import type { ParsedObsItem } from './parse-collection.ts';
import { toVeskScene } from './to-scene.ts';

const canvas = { w: 1920, h: 1080 };

/**
 * The defaults have no box, so the size is the page of 800 by 600 times `scale`, until `more`
 * overrides a field.
 */
function item(sourceName: string, more: Partial<ParsedObsItem> = {}): ParsedObsItem {
  return {
    sourceName,
    kind: 'browser_source',
    classification: 'browser',
    url: 'https://a.example',
    browserSize: { w: 800, h: 600 },
    pos: { x: 0, y: 0 },
    bounds: { x: 0, y: 0 },
    boundsType: 0,
    scale: { x: 1, y: 1 },
    align: 5,
    visible: true,
    ...more,
  };
}

/**
 * Zero size without a box makes the item count as not drawn yet, so it gets 960 by 540.
 */
const capture = { classification: 'obs-native', kind: 'game_capture', browserSize: { w: 0, h: 0 } } as const;

test.each([
  ['its bounds', { boundsType: 2, bounds: { x: 800, y: 450 } }, canvas, [800, 450]],
  ['its page size times its scale', { scale: { x: 0.5, y: 0.25 } }, canvas, [400, 150]],
  ['its place on another canvas', { pos: { x: 1, y: -1 } }, { w: 1280, h: 720 }, [1200, 900, 2, -1]],
  [
    'a size in which it can be seen and edited, if it is a capture that has drawn nothing yet',
    capture,
    { w: 2560, h: 1440 },
    [720, 405],
  ],
])('an item keeps %s', (_, more, baseCanvas, [w, h, x = 0, y = 0]) => {
  const { sources } = toVeskScene({ selectedItems: [item('It', more)], baseCanvas });
  // From 1280 to 1920 the factor is 1.5: 800 by 600 becomes 1200 by 900, and the position 1.5,
  // -1.5 is rounded up to 2, -1. From 2560 it is 0.75, so 960 by 540 becomes 720 by 405.
  expect(sources).toMatchObject([
    { id: 'camera', z: 0 },
    { id: 'it', obsName: 'It', x, y, w, h, z: 1 },
  ]);
});

test('pages of the service become the texts and images that they draw, and images need a known size', () => {
  const selectedItems = [
    item('Title', { url: 'https://vesk.example/o/text?content=Hello+you&size=20' }),
    item('Blank', { url: 'https://vesk.example/o/text?content=' }),
    item('Logo', { url: 'https://vesk.example/o/image?url=https%3A%2F%2Fcdn.example%2Fa.png' }),
    item('Unreadable', { classification: 'image', file: 'C:\\gone.png' }),
    item('Photo', { classification: 'image', file: 'C:\\a.png', scale: { x: 2, y: 2 } }),
    item('Game', { ...capture, nativeSettings: { window: 'a:b:c' } }),
  ];
  // "Unreadable" has no size here, so it is left out and uses up no z: "Photo" follows "Logo"
  // directly with 4. "Logo" needs no entry, because it was read as a browser source and has its
  // page size.
  const imageSizes = new Map([['Photo', { w: 10, h: 20 }]]);
  const scene = toVeskScene({ selectedItems, baseCanvas: canvas, imageSizes, seedCameraWhenAbsent: false });
  expect(scene).toMatchObject({ version: 1, audio: { micLevel: 1, overlayLevel: 1 } });
  expect(scene.sources).toMatchObject([
    { z: 1, type: 'text', text: 'Hello you', style: { size: 20, font: 'Chakra Petch' } },
    { z: 2, type: 'browser', url: 'https://vesk.example/o/text?content=' },
    { z: 3, type: 'image', url: 'https://cdn.example/a.png' },
    { z: 4, type: 'image', url: 'C:\\a.png', w: 20, h: 40 },
    { z: 5, type: 'obs-native', obsKind: 'game_capture', nativeSettings: { window: 'a:b:c' } },
  ]);
});

test('ids are made from the names, and no id is used twice', () => {
  const names = ['Camera', 'Alerts Box!', 'Alerts Box?', '---', 's12-ov-ticker', '__proto__'];
  const { sources } = toVeskScene({ selectedItems: names.map((name) => item(name)), baseCanvas: canvas });
  // "---" has no letter or digit left and falls back to "src".
  expect(sources.map(({ id }) => id)).toEqual([
    'camera',
    'camera-2',
    'alerts-box',
    'alerts-box-2',
    'src',
    's12-ov-ticker',
    'proto',
  ]);
});
