import { expect, test, vi } from 'vitest';
import { createInTurn } from '#shared/in-turn.ts';
import type { Scene } from '#shared/scene-schema/scene.ts';
import { openCollection } from '../../../../test/support/open-collection.ts';
import { type BuilderWorld, createBuilder } from '../builder.ts';
import { visibility, withChanges } from '../changes.ts';
import { createScenesInObs } from '../in-obs.ts';
import { createMissedPresses } from '../missed-presses.ts';
import { createFollower, type FollowWorld } from './follow-service.ts';

test.each([
  ['scene', {}],
  ['scene with a group', { liveManaged: true } as const],
])('a webcam that a page hides while its %s is deleted in OBS is hidden after an undo', async (_scene, marks) => {
  const camera = { id: 'cam', type: 'camera', x: 0, y: 0, w: 1920, h: 1080, z: 0, visible: true } as const;
  const scene: Scene = { version: 1, sources: [camera], audio: { micLevel: 1, overlayLevel: 1 }, ...marks };
  const row = { id: 1, name: '', scene: withChanges(scene, visibility('cam', false)), askedAt: 0 };
  const inObs = createScenesInObs();
  inObs.recordBuild(1, scene, new Map([['studio-cam', 7]]));
  const ask = vi.fn(async () => ({}));
  const world = {
    handle: { chosenScene: () => 1, ws: { collection: openCollection } },
    obs: { ask, requestScenes: async () => ({ scenes: [{ name: 'VeskStream-1' }] }) },
    service: { list: async () => ({ rows: [row], ids: [1], activeId: 1 }), withEdits: () => row.scene },
    inObs: () => inObs,
    inTurn: createInTurn(),
    missed: createMissedPresses(),
    takeInEdits: async () => true,
    lastSource: { slot: null },
    isObsWindowOpen: () => false,
    isOver: () => false,
  };
  const { setOverlay } = createBuilder(world as unknown as BuilderWorld);
  const follower = createFollower({ ...world, setOverlay } as unknown as FollowWorld);
  const status = { body: {}, shared: {}, isWhole: true, askedAt: 0 };

  inObs.noteGone(1);
  ask.mockRejectedValueOnce(new Error('no such scene'));
  await expect(setOverlay({ sceneId: 1, sourceId: 'cam', visible: false })).rejects.toThrow();
  inObs.noteBack(1);
  ask.mockClear();
  await follower.follow(status);
  const item = { sceneName: 'VeskStream-1', sceneItemId: 7 };
  expect(ask.mock.calls).toEqual([['SetSceneItemEnabled', { ...item, sceneItemEnabled: false }]]);
  await follower.follow(status);
  expect(ask).toHaveBeenCalledTimes(1);
});

test.each([
  ["the service's collection", true, ['VeskStream-2']],
  ['a copy of that collection', false, []],
])('with %s open, a scene that the service no longer has is deleted: %s', async (_collection, isHome, expected) => {
  const removeScene = vi.fn(async (_name: string) => ({ ok: true }));
  const scenes = [{ name: 'VeskStream-1' }, { name: 'VeskStream-2' }];
  const follower = createFollower({
    handle: { chosenScene: () => 1, ws: { collection: () => openCollection({ isHome }) } },
    obs: { removeScene, requestScenes: async () => ({ scenes, currentProgramSceneName: 'VeskStream-1' }) },
    service: { list: async () => ({ rows: [], ids: [1], activeId: 1 }) },
    inObs: createScenesInObs,
    lastSource: {},
    isObsWindowOpen: () => false,
    isOver: () => false,
  } as unknown as FollowWorld);
  await follower.follow({ body: {}, shared: {}, isWhole: true, askedAt: 0 });
  expect(removeScene.mock.calls.flat()).toEqual(expected);
});

test('a scene that the streamer has deleted in OBS and then chosen on a page is on air as soon as OBS has it again', async () => {
  const inThisObs = ['VeskStream-1'];
  const setScene = vi.fn(async (id: number) => {
    if (!inThisObs.includes(`VeskStream-${id}`)) throw new Error('no such scene');
  });
  const scenes = () => inThisObs.map((name) => ({ name }));
  const row = { id: 2, name: '', scene: { sources: [] } };
  const follower = createFollower({
    handle: { chosenScene: () => 1, setScene, ws: { collection: openCollection } },
    obs: { requestScenes: async () => ({ scenes: scenes(), currentProgramSceneName: 'VeskStream-1' }) },
    service: { list: async () => ({ rows: [row], ids: [1, 2], activeId: 2 }), withEdits: () => row.scene },
    build: async () => void inThisObs.push('VeskStream-2'),
    reapplySound: async () => undefined,
    inObs: createScenesInObs,
    lastSource: {},
    missed: createMissedPresses(),
    isObsWindowOpen: () => false,
    isOver: () => false,
  } as unknown as FollowWorld);
  await follower.follow({ body: {}, shared: {}, isWhole: true, askedAt: 0 });
  expect(setScene.mock.settledResults.map(({ type }) => type)).toEqual(['rejected', 'fulfilled']);
});

test.each([
  ['while the window of OBS is open', true, 1, []],
  ['once the window of OBS is put away', false, 1, [2]],
  ['if it is chosen on the phone', true, 2, [2]],
])('a scene that was deleted in OBS is built again %s: %s', async (_when, isOpen, activeId, expected) => {
  const inObs = createScenesInObs();
  inObs.noteGone(2);
  const built: number[] = [];
  const rows = [1, 2].map((id) => ({ id, scene: { sources: [] } }));
  const follower = createFollower({
    handle: {
      chosenScene: () => 1,
      setScene: () => Promise.reject(new Error('no such scene')),
      ws: { collection: openCollection },
    },
    obs: { requestScenes: async () => ({ scenes: [{ name: 'VeskStream-1' }] }) },
    service: { list: async () => ({ rows, ids: [1, 2], activeId }), withEdits: () => ({ sources: [] }) },
    build: async ({ id }: { id: number }) => void built.push(id),
    reapplySound: async () => undefined,
    inObs: () => inObs,
    lastSource: {},
    missed: createMissedPresses(),
    isObsWindowOpen: () => isOpen,
    isOver: () => false,
  } as unknown as FollowWorld);
  await follower.follow({ body: {}, shared: {}, isWhole: true, askedAt: 0 });
  expect(built).toEqual(expected);
});
