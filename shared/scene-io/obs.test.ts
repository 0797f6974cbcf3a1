/*
 * Runs the import and the export for OBS on small collections and compares the results with
 * numbers worked out by hand. The import case mixes sources that are converted, replaced by the
 * service's camera or left out, and checks the report about them. The export case concentrates on
 * names, because scenes and sources share one set of names in OBS. Its result also goes through
 * `detectFormat`, which must recognise it.
 */
import { expect, test } from 'vitest';
import type { SceneSource } from '../scene-schema/scene.ts';
import { detectFormat } from './index.ts';
import { buildObs, parseObs } from './obs.ts';

const item = { x: 100, y: 50, w: 640, h: 360, visible: true };
const camera: SceneSource = { id: 'cam', type: 'camera', ...item, z: 0 };
const browser: SceneSource = { id: 'b', type: 'browser', url: 'https://a.example', ...item, z: 2 };

test('a scene of OBS is imported with a report of the items that are left out', () => {
  const browserSettings = { url: 'https://a.example', width: 800, height: 600 };
  const collection = {
    resolution: { x: 1280, y: 720 },
    current_scene: 'Live',
    sources: [
      { id: 'dshow_input', name: 'Webcam' },
      { id: 'browser_source', name: 'Camera', settings: browserSettings },
      { id: 'browser_source', name: 'Asset', settings: { url: 'https://cdn.example/a.png' } },
      { id: 'image_source', name: 'Logo', settings: { file: 'C:\\logo.png' } },
      { id: 'image_source', name: 'Loose', settings: { file: 'C:\\loose.png' } },
      { id: 'game_capture', name: 'Game' },
      {
        id: 'scene',
        name: 'Live',
        settings: {
          items: [
            { name: 'Webcam' },
            { name: 'Camera', pos: { x: 640, y: 360 }, bounds: { x: 640, y: 360 }, bounds_type: 2 },
            { name: 'Game' },
            { name: 'Asset', scale: { x: 0.5, y: 0.5 }, visible: false },
            { name: 'Logo', bounds: { x: 64, y: 64 }, bounds_type: 1 },
            { name: 'Loose' },
          ],
        },
      },
    ],
  };
  const { collectionName, baseCanvas, scenes } = parseObs(collection, { assetsUrl: 'https://cdn.example/' });
  expect({ collectionName, baseCanvas }).toEqual({ collectionName: 'Imported (OBS)', baseCanvas: { w: 1280, h: 720 } });
  expect(scenes).toMatchObject([{ name: 'Live', isActive: true }]);
  // The canvas is 1280×720, so everything grows by 1.5: the box at 640, 360 moves to 960, 540.
  // "Asset" sets no size, and its 600×450 comes from 800×600, halved by its scale and then
  // multiplied by 1.5. The scene begins with a full-size camera that holds the id "camera", so the
  // page named "Camera" becomes "camera-2".
  expect(scenes[0]?.scene.sources).toMatchObject([
    { id: 'camera', x: 0, y: 0, w: 1920, h: 1080, z: 0 },
    { id: 'camera-2', obsName: 'Camera', type: 'browser', x: 960, y: 540, w: 960, h: 540, z: 1 },
    { id: 'asset', type: 'image', url: 'https://cdn.example/a.png', w: 600, h: 450, z: 2, visible: false },
    { id: 'logo', type: 'image', url: 'C:\\logo.png', w: 96, h: 96, z: 3 },
  ]);
  // "Asset" gives no warning although it becomes an image, because its item is still a browser
  // source and its address is on the web.
  expect(scenes[0]?.warnings).toEqual([{ name: 'Logo', reason: 'local_file_needs_reupload' }]);
  // "Webcam" isn't reported, because the camera at the start of the scene replaces it. "Loose" has
  // neither a box nor a known size, whereas "Logo" gets its size from its box.
  expect(scenes[0]?.dropped).toEqual([
    { name: 'Game', reason: 'game capture can’t render in Vesk' },
    { name: 'Loose', reason: 'image needs explicit size (re-add in Vesk)' },
  ]);
  expect(scenes[0]?.unsupported).toMatchObject([{ kind: 'game_capture' }, { kind: 'image_source' }]);
});

test('scenes are exported as placeholders and pages, each under a name of its own', () => {
  // The emoji takes two UTF-16 units, the 40th and the 41st. A cut after 40 units keeps only its
  // first half, which is removed, so the name has 39 letters. The address keeps the whole text.
  const text = `${'x'.repeat(39)}🎬 is cut in half by the fortieth character`;
  const title: SceneSource = { id: 't', type: 'text', text, style: {}, ...item, z: 1 };
  // An alert has no counterpart in the export, so it must be missing from both the inputs and the
  // items of the scene.
  const alert: SceneSource = { id: 'a', type: 'alert', overlayToken: 'secret', ...item, z: 3 };
  const collection = buildObs(
    {
      scenes: [
        { name: 'Browser', scene: { version: 1, sources: [browser, title, camera, alert], audio } },
        { name: 'Browser', scene: { version: 1, sources: [browser], audio } },
      ],
    },
    { baseUrl: 'https://vesk.example' },
  );
  const shown = { pos: { x: 100, y: 50 }, bounds: { x: 640, y: 360 }, bounds_type: 2, visible: true };
  // Scene names are taken first, as "Browser" and "Browser 2", so the two pages become "Browser 3"
  // and "Browser 4". Items follow their `z`, not their order in the list: camera 0, text 1, page
  // 2.
  expect(collection).toMatchObject({
    name: 'Vesk export',
    resolution: { x: 1920, y: 1080 },
    current_program_scene: 'Browser',
    sources: [
      {
        id: 'color_source_v3',
        name: 'Vesk camera: set your source',
        settings: { color: 4280295456, width: 640, height: 360 },
      },
      {
        id: 'browser_source',
        name: 'x'.repeat(39),
        settings: {
          url: expect.stringMatching(/^https:\/\/vesk\.example\/o\/text\?content=x+%F0%9F%8E%AC.*&w=640&h=360$/),
        },
      },
      { id: 'browser_source', name: 'Browser 3', settings: { url: 'https://a.example', width: 640, height: 360 } },
      { id: 'browser_source', name: 'Browser 4' },
      {
        id: 'scene',
        name: 'Browser',
        settings: {
          items: [
            { name: 'Vesk camera: set your source', ...shown },
            { name: 'x'.repeat(39) },
            { name: 'Browser 3', ...shown },
          ],
        },
      },
      { id: 'scene', name: 'Browser 2', settings: { items: [{ name: 'Browser 4' }] } },
    ],
  });
  expect(detectFormat(collection)).toBe('obs');
  expect(detectFormat({ sources: [{ id: 'browser_source' }] })).toBeNull();
});

/**
 * This can stand below the test that uses it, because the test's function runs only after the
 * whole module has been evaluated.
 */
const audio = { micLevel: 1, overlayLevel: 1 };
