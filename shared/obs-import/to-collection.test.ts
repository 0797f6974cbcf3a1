/*
 * Builds lists of scene operations, passes them to `buildCollection` and compares the collection
 * that comes back. The tests follow an input through both places where it ends up: its single
 * declaration among the sources, and one item in each scene that uses it. They also cover
 * incomplete operations, a second canvas for vertical scenes, and values that have to be replaced
 * before OBS reads them.
 */
import { expect, test } from 'vitest';
import type { ObsSceneOp } from './obs-scene-op.ts';
import { buildCollection } from './to-collection.ts';

/**
 * Gives the three operations that fully describe one input: creation, box and place in the stack.
 * The settings repeat the input's name, so a declaration with another input's settings would show
 * up.
 */
function input(inputName: string, index: number, [x, y, w, h]: [number, number, number, number], kind = 'any') {
  return [
    { op: 'createInput', scene: 'ignored', inputName, kind, settings: { of: inputName } },
    { op: 'transform', inputName, x, y, w, h },
    { op: 'order', inputName, index },
  ] as const satisfies ObsSceneOp[];
}

/**
 * What each visible item with a box of at least 1 by 1 has in common. The 5 is left 1 + top 4.
 */
const boxed = { visible: true, bounds_type: 2, bounds_align: 5, scale: { x: 1, y: 1 }, align: 5 };

test('a scene is written as its inputs and its items, from the bottom of the stack up', () => {
  const ops: ObsSceneOp[] = [
    { op: 'ensureScene', scene: 'ignored' },
    ...input('s12-alerts', 1, [1920, 80, 640, 360], 'browser_source'),
    ...input('studio-cam', 0, [0, 0, 2560, 1440], 'ffmpeg_source'),
  ];
  // Without `activeObsName` and `collectionName`, the first scene becomes the current one and the
  // collection gets its default name.
  const collection = buildCollection({
    scenes: [{ obsName: 'VeskStream-12', ops }],
    video: { width: 2560, height: 1440 },
  });
  // Declarations keep the order of creation, so the alerts come first there; the items follow
  // `index`, so the camera with index 0 comes first in the scene.
  expect(collection).toEqual({
    name: 'VeskStream',
    resolution: { x: 2560, y: 1440 },
    current_program_scene: 'VeskStream-12',
    current_scene: 'VeskStream-12',
    scene_order: [{ name: 'VeskStream-12' }],
    sources: [
      { name: 's12-alerts', id: 'browser_source', settings: { of: 's12-alerts' } },
      { name: 'studio-cam', id: 'ffmpeg_source', settings: { of: 'studio-cam' } },
      {
        name: 'VeskStream-12',
        id: 'scene',
        settings: {
          items: [
            { name: 'studio-cam', pos: { x: 0, y: 0 }, bounds: { x: 2560, y: 1440 }, ...boxed },
            { name: 's12-alerts', pos: { x: 1920, y: 80 }, bounds: { x: 640, y: 360 }, ...boxed },
          ],
        },
      },
    ],
  });
});

test('an input that several scenes create is declared once, as the first of these scenes creates it', () => {
  const { sources } = buildCollection({
    scenes: [
      { obsName: 'A', ops: input('studio-cam', 0, [0, 0, 10, 10], 'dshow_input') },
      { obsName: 'B', ops: input('studio-cam', 0, [5, 5, 10, 10], 'ffmpeg_source') },
    ],
  });
  // Scene B asks for another kind, but the name is already declared, so only its own position is
  // kept.
  expect(sources).toMatchObject([
    { name: 'studio-cam', id: 'dshow_input' },
    { name: 'A', settings: { items: [{ name: 'studio-cam', pos: { x: 0 } }] } },
    { name: 'B', settings: { items: [{ name: 'studio-cam', pos: { x: 5 } }] } },
  ]);
});

test('an input whose steps are incomplete still gets an item, on top and at its own size', () => {
  const { sources } = buildCollection({
    scenes: [
      {
        obsName: 'A',
        ops: [
          { op: 'order', inputName: 'only ordered', index: 3 },
          { op: 'transform', inputName: 'only placed', x: 1, y: 2, w: 1, h: 1 },
          ...input('empty box', 0, [0, 0, 0, 40]),
        ],
      },
    ],
  });
  // Without an `order` step an input sorts as if its index were infinite, hence 0, 3, then "only
  // placed". The box of 0 by 40 is dropped because both sides must be at least 1.
  expect(sources.at(-1)?.settings).toMatchObject({
    items: [
      { name: 'empty box', bounds: { x: 0, y: 0 }, bounds_type: 0 },
      { name: 'only ordered', pos: { x: 0, y: 0 }, bounds_type: 0 },
      { name: 'only placed', pos: { x: 1, y: 2 }, bounds: { x: 1, y: 1 }, bounds_type: 2 },
    ],
  });
});

test('vertical scenes bind to a canvas of their own and share the inputs', () => {
  const scenes = [{ obsName: 'Wide', ops: input('studio-cam', 0, [0, 0, 1920, 1080]) }];
  const tall = [{ obsName: 'Tall', ops: input('studio-cam', 0, [0, 0, 1080, 1920]) }];
  const { sources, scene_order, canvases } = buildCollection({
    scenes,
    vertical: { scenes: tall, canvasUuid: 'tall-canvas' },
  });
  // The main scene carries a canvas id only because vertical scenes exist.
  expect(sources).toMatchObject([
    { name: 'studio-cam' },
    { name: 'Wide', canvas_uuid: '6c69626f-6273-4c00-9d88-c5136d61696e' },
    { name: 'Tall', canvas_uuid: 'tall-canvas', settings: { canvas_active: true } },
  ]);
  expect(scene_order).toEqual([{ name: 'Wide' }]);
  expect(canvases).toEqual([{ info: { name: 'Aitum Vertical', uuid: 'tall-canvas', private: false, flags: 14 } }]);

  expect(() => buildCollection({ scenes, vertical: { scenes: tall } })).toThrow(
    'buildCollection: vertical.canvasUuid is required when vertical scenes are provided',
  );
  // An empty list of vertical scenes counts as none, so no canvas id is demanded.
  expect(buildCollection({ scenes, vertical: { scenes: [] } })).toEqual(buildCollection({ scenes }));
});

test('no value from outside makes OBS refuse the whole collection', () => {
  const settings = { 'half \ud83d': 'a\0b', whole: '🎬', list: [1e20, -(2 ** 63), 0.5, true, null] };
  const ops: ObsSceneOp[] = [{ op: 'createInput', scene: 'A', inputName: '\udc00', kind: 'any', settings }];
  const { sources } = buildCollection({ scenes: [{ obsName: 'A', ops }] });
  const text = JSON.stringify(sources);
  // JSON prints -(2 ** 63) as -9223372036854776000, which is below the smallest 64-bit integer, so
  // even this value has to move one step towards zero. Half of a surrogate pair and the null
  // character become U+FFFD, in keys too, while the complete pair of the emoji stays.
  expect(text).toContain(
    '"settings":{"half \ufffd":"a\ufffdb","whole":"🎬","list":[9223372036854775000,-9223372036854775000,0.5,true,null]}',
  );
  expect(text).toContain('"items":[{"name":"\ufffd"');
});
