import { expect, test } from 'vitest';
import { liveApplyRequestTypes } from './live-apply.ts';
import type { ObsSceneOp } from './obs-scene-op.ts';

test('a live rebuild removes and creates the scene, unless it is edited in OBS', () => {
  const [scene, inputName] = ['VeskStream-12', 's12-logo'];
  const ops: ObsSceneOp[] = [
    { op: 'ensureScene', scene },
    { op: 'createInput', scene, inputName, kind: 'image_source', settings: {} },
    { op: 'transform', inputName, x: 0, y: 0, w: 100, h: 100 },
    { op: 'order', inputName, index: 0 },
  ];
  expect(liveApplyRequestTypes(ops)).toEqual([
    'RemoveScene',
    'CreateScene',
    'SetCurrentProgramScene',
    'CreateInput',
    'SetSceneItemTransform',
    'SetSceneItemIndex',
    'SetCurrentProgramScene',
  ]);
  expect(liveApplyRequestTypes(ops, { liveManaged: true })).toEqual([]);
});
