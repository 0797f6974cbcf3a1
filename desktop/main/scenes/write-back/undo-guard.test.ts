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

test('what a page has added is lost after an undo of an earlier change, but not if the streamer deletes it', () => {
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
  // To restore the scene, OBS removes all items and creates the older ones, which get their old ids a moment later.
  tell('SceneItemRemoved', 1, 2, 3);
  tell('SceneItemCreated', 4);
  expect(guard.whatIsLost(sceneName, before, now)).toEqual([3]);
});
