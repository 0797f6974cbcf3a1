import { expect, test } from 'vitest';
import type { Scene } from '#shared/scene-schema/scene.ts';
import { createScenesInObs } from './in-obs.ts';

const cameras = (deviceId?: string): Scene['sources'] => {
  const place = { x: 0, y: 0, w: 1920, h: 1080, z: 0, visible: true };
  return [{ ...place, id: 'cam', type: 'camera', ...(deviceId !== undefined && { deviceId }) }];
};

test.each<[string, readonly string[], readonly number[]]>([
  ['that a scene named when it was built', ['One'], []],
  ['that a scene names', ['Two'], []],
  ['that was chosen in OBS', ['Other'], [2]],
  ['that was seen before', ['Other', 'Other'], []],
  ['to which the streamer goes back', ['Other', 'One'], [2]],
])('a webcam %s counts for all scenes if it was chosen by hand', (_what, seen, changed) => {
  const inObs = createScenesInObs();
  for (const [index, device] of ['One', 'Two', undefined].entries()) {
    const scene: Scene = { version: 1, audio: { micLevel: 1, overlayLevel: 1 }, sources: cameras(device) };
    inObs.recordBuild(index + 1, scene, new Map([['studio-cam', 1]]));
    // The first one has lost its webcam since.
    if (device === 'One') inObs.record(1, { scene: { ...scene, sources: [] }, items: new Map(), takenOut: new Map() });
  }
  const answers = seen.map((device) => inObs.takeDevice(device));
  expect([...(answers.at(-1) ?? [])].flatMap(([id, changes]) => (changes.size > 0 ? [id] : []))).toEqual(changed);
});

test.each([
  ['a group', [{ sourceName: 'Group' }], true],
  ['a group that went with an OBS that died', [{ sourceName: 'Lost' }], false],
  ['one of two groups', [{ sourceName: 'Lost' }, { sourceName: 'Group' }], true],
  ['nothing in particular', undefined, true],
])('a scene marked for %s', (_what, obsRaw, isEditedAlone) => {
  const inObs = createScenesInObs();
  const audio = { micLevel: 1, overlayLevel: 1 };
  const scene: Scene = { version: 1, audio, sources: cameras(), liveManaged: true, ...(obsRaw && { obsRaw }) };
  inObs.recordBuild(1, scene, new Map([['Group', 7]]));
  expect(inObs.isEditedAlone(1, scene)).toBe(isEditedAlone);
});

test('another page in an input counts for a scene that was deleted in OBS and shared it, and for no other', () => {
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
  inObs.setThere(2, false);
  inObs.setThere(3, false);
  const changes = new Map<string, unknown>([
    ['address page', `${url}new`],
    ['x page', 30],
  ]);
  const shown = inObs.shown(1);
  const told = shown && [...inObs.changesOfGone(shown, changes)].map(([id, ofScene]) => [id, [...ofScene]]);
  expect(told).toEqual([
    [2, [['address pasted', `${url}new`]]],
    [3, []],
  ]);
});

test('another page that a build brings into an input is no edit of the other scene that shows it', () => {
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
