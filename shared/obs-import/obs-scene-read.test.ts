import { expect, test } from 'vitest';
import { readCollectionSceneToModel, type ObsSceneReadOptions } from './obs-scene-read.ts';

/** Reads an OBS scene with these sources. Names with "game" become game captures, and "studio-cam" the camera. */
function read(names: readonly string[], options?: ObsSceneReadOptions, obsSceneName = 'VeskStream-7') {
  const items = names.map((name) => ({ name, bounds_type: 2, bounds: { x: 100, y: 50 } }));
  const inputs = names.map((name) => {
    if (name === 'studio-cam') return { name, id: 'ffmpeg_source' };
    if (name.startsWith('game')) return { name, id: 'game_capture' };
    return { name, id: 'browser_source', settings: { url: 'https://a.example' } };
  });
  const scene = { name: obsSceneName, id: 'scene', settings: { items } };
  return readCollectionSceneToModel({ sources: [...inputs, scene] }, obsSceneName, options);
}

const idsOf = (scene: ReturnType<typeof read>) => scene?.sources.map(({ id }) => id);

test('sources get back the ids from which the studio named their inputs', () => {
  expect(idsOf(read(['studio-cam', 's7-ov-ticker', 's10-x']))).toEqual(['camera', 'ov-ticker', 's10-x']);
  expect(idsOf(read(['s7-a'], {}, 'ReruDudi-7'))).toEqual(['a']);
  expect(idsOf(read(['s7-a'], {}, 'VeskStream-Studio'))).toEqual(['s7-a']);
  expect(idsOf(read(['s7-a', 's8-a'], { prevScene: { id: 8 } }))).toEqual(['s7-a', 'a']);
});

test('a source that was added in OBS never takes the id of another source', () => {
  expect(idsOf(read(['Title', 's7-title', 'studio-cam', 's7-camera']))).toEqual([
    'camera',
    'title-2',
    'title',
    'camera-2',
  ]);
});

test('details that OBS doesn’t know come from the stored scene', () => {
  const prevScene = {
    audio: { micLevel: 0.5, overlayLevel: 0 },
    canvas: 'portrait',
    liveManaged: true,
    obsRaw: [{}],
    sources: [
      { id: 'ticker', obsName: 'Ticker' },
      { id: 'alerts', obsName: '  ' },
    ],
  };
  const scene = read(['s7-ticker', 's7-alerts'], { prevScene });
  expect(scene).toEqual({
    version: 1,
    audio: prevScene.audio,
    canvas: 'portrait',
    sources: [
      expect.objectContaining({ id: 'ticker', obsName: 'Ticker' }),
      expect.objectContaining({ id: 'alerts', obsName: 's7-alerts' }),
    ],
  });
});

const webcam = { id: 'cam', type: 'camera', deviceId: ' Cam Link ' };
const studioInput = { id: 'feed', type: 'studio-input' };

test.each([
  ['its device', [webcam], { type: 'camera', deviceId: ' Cam Link ' }],
  ['the studio feed', [studioInput, { type: 'browser' }], { type: 'studio-input' }],
  ['the camera that the studio built, also behind a studio input', [studioInput, webcam], { deviceId: ' Cam Link ' }],
  ['no blank device', [{ ...webcam, deviceId: '  ' }], { type: 'camera' }],
])('the camera keeps %s', (_, sources, expected) => {
  expect(read(['studio-cam'], { prevScene: { sources } })?.sources).toMatchObject([expected]);
  expect(read([], { prevScene: { sources } })?.sources).toEqual([]);
});

test('an item that can’t become a source is kept in obsRaw, and marks the scene as edited live', () => {
  const scene = read(['game', 's7-a']);
  expect(scene).toMatchObject({
    liveManaged: true,
    sources: [{ id: 'a', z: 1 }],
    obsRaw: [{ sourceName: 'game', kind: 'game_capture', reason: 'game capture can’t render in Vesk', visible: true }],
  });
});

test('an unreadable collection, or one without the scene, gives null', () => {
  expect(readCollectionSceneToModel({}, 'VeskStream-7')).toBeNull();
  expect(readCollectionSceneToModel({ sources: [] }, 'VeskStream-7')).toBeNull();
});
