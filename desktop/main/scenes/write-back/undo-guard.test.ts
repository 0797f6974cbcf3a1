import { expect, test } from 'vitest';
import type { SceneSource } from '#shared/scene-schema/scene.ts';
import type { ShownScene } from '../in-obs.ts';
import { createUndoGuard } from './undo-guard.ts';

test('a webcam that the phone has replaced does not come back with an undo, even if OBS no longer has the phone either', () => {
  const phone: SceneSource = { id: 'cam', type: 'camera', x: 0, y: 0, w: 1920, h: 1080, z: 0, visible: true };
  const sceneWith = (sources: readonly SceneSource[], items: ShownScene['items']): ShownScene => ({
    scene: { version: 1, audio: { micLevel: 1, overlayLevel: 1 }, sources },
    items,
    takenOut: new Map([
      ['studio-cam', undefined],
      ['studio-cam-2', phone],
    ]),
  });
  const now = sceneWith([phone], new Map([[1, { inputName: 'studio-cam', sourceId: 'cam' }]]));
  const toRepeat = createUndoGuard().whatToRepeat('VeskStream-1', sceneWith([], new Map()), now);
  expect(toRepeat).toEqual([['RemoveSceneItem', { sceneItemId: 1 }]]);
});
