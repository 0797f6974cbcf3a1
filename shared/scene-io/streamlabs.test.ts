/*
 * Checks the import from Streamlabs with one item for each outcome, then sends exported scenes
 * back through the import. The first test works out positions by hand, including a mirrored image,
 * and expects a reason for every source that is dropped. The second covers what must stay unique
 * in the file, namely the ids of sources and scenes, and what must survive the round trip.
 */
import { expect, test } from 'vitest';
import type { SceneSource } from '../scene-schema/scene.ts';
import { detectFormat } from './index.ts';
import { buildStreamlabs, parseStreamlabs } from './streamlabs.ts';

test('a scene of Streamlabs is imported with a report of the items that are left out', () => {
  const sources = [
    { id: 'w', name: 'Webcam', type: 'dshow_input' },
    { id: 'b', name: 'Page', type: 'browser_source', settings: { url: 'https://a.example', width: 800, height: 600 } },
    { id: 'p', name: 'Plain', type: 'browser_source', settings: { url: 'http://a.example' } },
    { id: 'i', name: 'Logo', type: 'image_source', settings: { file: 'C:\\logo.png' } },
    { id: 'e', name: 'Empty', type: 'image_source' },
    { id: 't', name: 'Text', type: 'text_gdiplus' },
    { id: 'g', name: 'Game', type: 'game_capture' },
  ];
  // The folder points to a source that doesn't exist, yet "gone" is reported only once, for the
  // last item, because folders are skipped before the source is checked.
  const items = [
    { sceneNodeType: 'folder', sourceId: 'gone' },
    { sourceId: 'w' },
    { sourceId: 'b', x: 96, y: 54, scaleX: 0.5, scaleY: 0.5, visible: false },
    { sourceId: 'i', x: 480, scaleX: -0.25, scaleY: 0.25 }, // The negative `scaleX` mirrors the image.
    ...['p', 'e', 't', 'g', 'gone'].map((sourceId) => ({ sourceId })),
  ];
  // The 1×1 in `baseResolution` must lose to the horizontal entry of `baseResolutions`. The canvas
  // of 960×540 then doubles all positions and sizes.
  const file = {
    name: 'Mine',
    baseResolution: { baseWidth: 1, baseHeight: 1 },
    baseResolutions: { horizontal: { baseWidth: 960, baseHeight: 540 } },
    sources: { items: sources },
    scenes: { items: [{ name: 'Live', active: true, sceneItems: { items } }] },
  };
  expect(detectFormat(file)).toBe('streamlabs');
  const { scenes, ...collection } = parseStreamlabs(file);
  expect(collection).toEqual({ collectionName: 'Mine', baseCanvas: { w: 960, h: 540 } });
  expect(scenes).toMatchObject([{ name: 'Live', isActive: true }]);
  // "Page" is 800×600, halved by its scale and doubled by the canvas. The image counts as
  // 1920×1080, so a scale of -0.25 makes it 480 wide and puts it to the left of 480, from 0 to
  // 480. Doubled, that is a width of 960.
  expect(scenes[0]?.scene.sources).toMatchObject([
    { id: 'camera' },
    { id: 'page', obsName: 'Page', x: 192, y: 108, w: 800, h: 600, z: 1, visible: false },
    { id: 'logo', type: 'image', url: 'C:\\logo.png', x: 0, w: 960, h: 540, z: 2 },
  ]);
  expect(scenes[0]?.warnings).toEqual([{ name: 'Logo', reason: 'local_file_needs_reupload' }]);
  expect(scenes[0]?.dropped).toEqual([
    { name: 'Plain', reason: 'browser source URL must be https' },
    { name: 'Empty', reason: 'image source has no file' },
    { name: 'Text', reason: 'text_gdiplus not portable; re-add as Vesk text overlay' },
    { name: 'Game', reason: 'unsupported source type: game_capture' },
    { name: 'gone', reason: 'source not found in sources list' },
  ]);
});

test('two scenes with the same name are exported as two scenes, and are read back as they were', () => {
  const place = { x: 100, y: 50, w: 640, h: 360, visible: true };
  const sources: SceneSource[] = [
    { id: 'b', type: 'browser', url: 'https://a.example', ...place, z: 7 },
    { id: 'c', type: 'camera', ...place, z: 0 },
    { id: 't', type: 'text', text: 'Hi', style: { size: 20 }, ...place, z: 8 },
  ];
  const scene = { version: 1, sources, audio: { micLevel: 1, overlayLevel: 1 } } as const;
  const file = buildStreamlabs(
    {
      scenes: [
        { name: 'Live', scene },
        { name: 'Live', scene },
      ],
    },
    { baseUrl: 'https://vesk.example' },
  );
  // Both scenes keep the name "Live", and only their ids differ. Each scene gets its own copies of
  // the sources, numbered from 2 on.
  expect(file).toMatchObject({
    sources: {
      items: [
        { id: 'vesk-camera-set-your-source', type: 'dshow_input' },
        { id: 'browser', type: 'browser_source' },
        { id: 'hi' },
        { id: 'vesk-camera-set-your-source-2' },
        { id: 'browser-2', name: 'Browser 2' },
        { id: 'hi-2' },
      ],
    },
    scenes: {
      items: [
        {
          id: 'scene-live',
          active: true,
          sceneItems: { items: [{}, { id: 'item-browser', sourceId: 'browser' }, {}] },
        },
        { id: 'scene-live-2', active: false },
      ],
    },
  });
  // The camera is written as a capture device, which the import skips in favour of its own
  // full-size camera, so its place isn't compared. The `z` values 0, 7 and 8 come back as 0, 1 and
  // 2, since only the order is kept.
  for (const imported of parseStreamlabs(file).scenes) {
    expect(imported.dropped).toEqual([]);
    expect(imported.scene.sources).toMatchObject([
      { type: 'camera' },
      { type: 'browser', url: 'https://a.example', ...place, z: 1 },
      { type: 'text', text: 'Hi', style: { size: 20 }, ...place, z: 2 },
    ]);
  }
});
