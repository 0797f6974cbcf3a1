import { expect, test } from 'vitest';
import type { Scene, SceneSource } from '#shared/scene-schema/scene.ts';
import { createScenesInObs } from './in-obs.ts';

const cameras = (deviceId?: string): Scene['sources'] => {
  const place = { x: 0, y: 0, w: 1920, h: 1080, z: 0, visible: true };
  return [{ ...place, id: 'cam', type: 'camera', ...(deviceId !== undefined && { deviceId }) }];
};

test('a webcam chosen in OBS counts for the scenes that share its input, and for no other scene', () => {
  const inObs = createScenesInObs();
  const inputs = ['studio-cam', 'studio-cam-2', 'studio-cam', 'studio-cam-3'];
  for (const [index, device] of ['Face', 'Desk', 'Face', undefined].entries()) {
    const scene: Scene = { version: 1, audio: { micLevel: 1, overlayLevel: 1 }, sources: cameras(device) };
    inObs.recordBuild(index + 1, scene, new Map([[inputs[index] ?? '', 1]]));
  }
  const take = (inputName: string, device: string) => [...inObs.takeWebcam(inputName, device).keys()];
  expect(take('studio-cam', 'Face')).toEqual([]);
  expect(take('studio-cam', 'Room')).toEqual([1, 3]);
  expect(take('studio-cam', 'Room')).toEqual([]);
  expect(take('studio-cam-2', 'Room')).toEqual([2]);
  // The app gives the first scene's input another webcam. The third scene was deleted in OBS, but an undo may follow.
  const scene: Scene = { version: 1, audio: { micLevel: 1, overlayLevel: 1 }, sources: cameras('Hall') };
  inObs.recordBuild(1, scene, new Map([['studio-cam', 1]]));
  expect(take('studio-cam', 'Hall')).toEqual([]);
});

test.each([
  ['OBS has its group', [{ sourceName: 'Group' }], true],
  ['OBS has lost its group in a crash', [{ sourceName: 'Lost' }], false],
  ['OBS has lost one of its two groups', [{ sourceName: 'Lost' }, { sourceName: 'Group' }], true],
  ['the mark names no group', undefined, true],
])('a scene can be edited only in OBS unless all its groups are lost: %s', (_what, obsRaw, isEditedOnlyInObs) => {
  const inObs = createScenesInObs();
  const audio = { micLevel: 1, overlayLevel: 1 };
  const scene: Scene = { version: 1, audio, sources: cameras(), liveManaged: true, ...(obsRaw && { obsRaw }) };
  inObs.recordBuild(1, scene, new Map([['Group', 7]]));
  expect(inObs.isEditedOnlyInObs(1, scene)).toBe(isEditedOnlyInObs);
});

test.each<[string, (page: SceneSource, url: string) => readonly (readonly [string, unknown])[]]>([
  ['was there before', (_page, url) => [['address page', url]]],
  ['was pasted from there just before', (page, url) => [['there page', { ...page, url }]]],
])('a new address also counts for a scene deleted in OBS, if another scene shares the input and %s', (_, edit) => {
  const inObs = createScenesInObs();
  const audio = { micLevel: 1, overlayLevel: 1 };
  const place = { x: 0, y: 0, w: 300, h: 200, z: 1, visible: true };
  const url = 'https://pages.example/';
  const sceneOf = (id: string): Scene => ({ version: 1, audio, sources: [{ ...place, id, type: 'browser', url }] });
  for (const [sceneId, id, inputName] of [
    [1, 'page', 'Shared'],
    [2, 'pasted', 'Shared'],
    [3, 'page', 'Other'],
    [4, 'page', 'Shared'],
  ] as const) {
    inObs.record(sceneId, {
      scene: sceneOf(id),
      items: new Map([[7, { inputName, sourceId: id }]]),
      takenOut: new Map(),
    });
  }
  inObs.noteGone(2);
  inObs.noteGone(3);
  const shown = inObs.shown(1);
  const [page] = sceneOf('page').sources;
  const changes = new Map<string, unknown>([...(page ? edit(page, `${url}new`) : []), ['x page', 30]]);
  const told = shown && [...inObs.changesOfGone(shown, changes)].map(([id, ofScene]) => [id, [...ofScene]]);
  expect(told).toEqual([
    [2, [['address pasted', `${url}new`]]],
    [3, []],
  ]);
});

test('a new address that a build puts into a shared input is no edit of the other scene with that input', () => {
  const inObs = createScenesInObs();
  const sceneOf = (id: string, url: string): Scene => {
    const source = { x: 0, y: 0, w: 300, h: 200, z: 1, visible: true, id, type: 'browser', url } as const;
    return { version: 1, audio: { micLevel: 1, overlayLevel: 1 }, sources: [source] };
  };
  const itemIds = new Map([['s1-page', 7]]);
  inObs.recordBuild(1, sceneOf('page', 'https://old.example/'), itemIds);
  const items = new Map([[8, { inputName: 's1-page', sourceId: 'pasted' }]]);
  inObs.record(2, { scene: sceneOf('pasted', 'https://old.example/'), items, takenOut: new Map() });
  inObs.recordBuild(1, sceneOf('page', 'https://new.example/'), itemIds);
  expect(inObs.shown(2)?.scene).toEqual(sceneOf('pasted', 'https://new.example/'));
});
