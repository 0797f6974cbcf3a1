import { expect, test } from 'vitest';
import type { UncheckedScene, UncheckedSource } from '../scene-schema/scene.ts';
import { randomScene } from '../testing/random-scene.ts';
import { seededRandom } from '../testing/random.ts';
import { spoilJson } from '../testing/random-json.ts';
import { compileScene, compileSceneForCanvas, compileSceneForEnv } from './compile-scene.ts';
import { musicPlayerSource } from './music-player.ts';

const BASE = 'https://vesk.example';
const place = { x: 1, y: 2, w: 30, h: 40, z: 5, visible: false };

function compileOne(source: UncheckedSource) {
  return compileScene({ sources: [source] }, BASE)?.sources;
}

test.each([
  [
    { id: 'a', type: 'text', text: 'Hi', style: {}, obsName: 'Title', ...place },
    { id: 'a', type: 'browser', url: `${BASE}/o/text?content=Hi&w=30&h=40`, obsName: 'Title', ...place },
  ],
  [
    { id: 'a', type: 'image', url: 'https://i.example', assetId: 7, canvasId: 'tall', ...place },
    {
      id: 'a',
      type: 'browser',
      url: `${BASE}/o/image?url=https%3A%2F%2Fi.example&w=30&h=40`,
      canvasId: 'tall',
      ...place,
    },
  ],
  [
    { id: 'a', type: 'alert', overlayToken: 'tok', widgetId: 3, rerouteAudio: true, ...place },
    { id: 'a', type: 'browser', url: `${BASE}/o/render?t=tok`, rerouteAudio: true, ...place },
  ],
])('makes a source a browser source on its page, and keeps its other fields', (source, compiled) => {
  expect(compileOne(source)).toEqual([compiled]);
});

test('leaves a source without a page as it is', () => {
  const sources = [
    { type: 'camera', deviceId: 'cam' },
    { type: 'browser', url: 'https://x.example' },
    { type: 'image', url: '', assetId: 7 },
    { type: 'widget', widgetId: 3 },
    { type: 'hologram' },
  ];
  expect(compileScene({ version: 1, sources }, BASE)).toEqual({ version: 1, sources });
});

const mixed = {
  canvas: 'portrait',
  sources: [
    { id: 'music', type: 'music-player', overlayToken: 'tok' },
    { id: 'device', type: 'camera', deviceId: 'Cam Link' },
    { id: 'feed', type: 'camera' },
    { id: 'game', type: 'obs-native', canvasId: 'tall' },
    null,
    { id: 'chat', type: 'browser', canvasId: 'wide' },
  ],
};
const idsOf = (scene: unknown) => JSON.stringify(scene).match(/(?<="id":")\w+/g);

test('leaves out sources that can’t run in the cloud, and the music player on the PC', () => {
  const cloud = compileSceneForEnv(mixed, 'cloud', BASE);
  expect(idsOf(cloud)).toEqual(['music', 'feed', 'chat']);
  expect(cloud).toMatchObject({
    canvas: 'portrait',
    sources: [
      { type: 'browser', url: `${BASE}/o/player?t=tok`, rerouteAudio: true, inputName: 'Vesk Music Audio' },
      {},
      {},
    ],
  });
  expect(idsOf(compileScene(mixed, BASE))).toEqual(['device', 'feed', 'game', 'chat']);
  expect(compileSceneForEnv(mixed, 'desktop', BASE)).toEqual(compileScene(mixed, BASE));
});

test('a canvas shows its own sources, and the sources without a canvas', () => {
  expect(idsOf(compileSceneForCanvas(mixed, 'tall', BASE))).toEqual(['device', 'feed', 'game']);
  expect(compileSceneForCanvas(mixed, undefined, BASE)).toEqual(compileScene(mixed, BASE));
});

test('a scene without a list of sources stays as it is', () => {
  for (const scene of [undefined, null, { version: 1 }, { sources: 'none' }]) {
    expect(compileScene(scene, BASE)).toBe(scene);
  }
});

test('compiles any valid scene without changing it, and never fails on a damaged scene', () => {
  for (let seed = 0; seed < 500; seed++) {
    const random = seededRandom(seed);
    const scene = randomScene(random);
    const before = structuredClone(scene);
    const compiled = JSON.stringify(compileSceneForEnv(scene, 'cloud', BASE));
    expect(compiled, `seed ${seed}`).not.toMatch(/"(style|overlayToken|assetId)":/);
    expect(scene).toEqual(before);
    const spoiled = spoilJson(scene, random) as UncheckedScene;
    for (const env of ['cloud', 'desktop'] as const) compileSceneForEnv(spoiled, env, BASE);
  }
});

test.each([
  [undefined, 1696, 856],
  [{ w: 1080, h: 1920 }, 856, 1696],
  [{ w: 0, h: 720 }, 1696, 856],
  [{ w: 100, h: 300 }, 0, 76],
])('parks the music player in the corner of %o', (frame, x, y) => {
  const player = { id: 'vesk-music-player', type: 'music-player', overlayToken: 'tok', w: 200, h: 200, visible: true };
  expect(musicPlayerSource('tok', frame, '7')).toEqual({ ...player, x, y, z: 0 });
});
