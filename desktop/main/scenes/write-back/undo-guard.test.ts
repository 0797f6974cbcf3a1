import { expect, test } from 'vitest';
import type { SceneSource } from '#shared/scene-schema/scene.ts';
import type { ObsScene } from '../../managed-obs/index.ts';
import type { ShownScene } from '../in-obs.ts';
import { createUndoGuard } from './undo-guard.ts';

const sceneName = 'VeskStream-1';
const phone: SceneSource = { id: 'cam', type: 'camera', x: 0, y: 0, w: 1920, h: 1080, z: 0, visible: true };
const shownWith = (items: ShownScene['items'], sources: readonly SceneSource[] = []): ShownScene => ({
  scene: { version: 1, audio: { micLevel: 1, overlayLevel: 1 }, sources },
  items,
  takenOut: new Map([
    ['studio-cam', undefined],
    ['studio-cam-2', phone],
  ]),
});

test('a webcam that the phone has replaced does not come back with an undo, even if OBS no longer has the phone either', () => {
  const now = shownWith(new Map([[1, { inputName: 'studio-cam', sourceId: 'cam' }]]), [phone]);
  const toRepeat = createUndoGuard().whatToRepeat(sceneName, shownWith(new Map()), now);
  expect(toRepeat).toEqual([['RemoveSceneItem', { sceneItemId: 1 }]]);
});

test.each([
  ['older versions of OBS tell new ids of the restored items', 4],
  ['OBS 32 tells their old ids', 1],
])('an undo neither shows what was hidden since nor loses what a page has added since (%s)', (_version, toldId) => {
  const guard = createUndoGuard();
  const before = shownWith(
    new Map([
      [1, { inputName: 's1-game', sourceId: 'game' }],
      [2, { inputName: 'Pasted', sourceId: 'pasted' }],
      [3, { inputName: 's1-alerts', sourceId: 'alerts', isAddedLater: true }],
    ]),
  );
  const now = { items: [{ itemId: 1, sourceName: 's1-game' }], grouped: [] } as unknown as ObsScene;
  const tell = (eventType: string, ...sceneItemIds: readonly number[]) => {
    for (const sceneItemId of sceneItemIds) guard.noteEvent({ eventType, eventData: { sceneName, sceneItemId } });
  };
  tell('SceneItemRemoved', 2, 3);
  expect(guard.whatIsLost(sceneName, before, now)).toEqual([]);
  // To restore the scene, OBS removes all items and creates the older ones.
  tell('SceneItemRemoved', 1, 2, 3);
  tell('SceneItemCreated', toldId);
  expect(guard.whatIsLost(sceneName, before, now)).toEqual([3]);
  const hidden = shownWith(before.items, [{ ...phone, id: 'game', visible: false }]);
  const restored = shownWith(before.items, [{ ...phone, id: 'game' }]);
  const toRepeat = [['SetSceneItemEnabled', { sceneItemId: 1, sceneItemEnabled: false }]];
  expect(guard.whatToRepeat(sceneName, hidden, restored)).toEqual(toRepeat);
});
