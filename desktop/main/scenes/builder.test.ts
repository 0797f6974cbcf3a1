import { expect, test, vi } from 'vitest';
import { createInTurn } from '#shared/in-turn.ts';
import type { Scene } from '#shared/scene-schema/scene.ts';
import { openCollection } from '../../../test/support/open-collection.ts';
import { type BuilderWorld, createBuilder } from './builder.ts';
import { createCollectionsInObs, createScenesInObs } from './in-obs.ts';
import { createMissedPresses } from './missed-presses.ts';

test('a build that another scene collection has interrupted goes on once OBS returns to the first collection', async () => {
  const leaving = new AbortController();
  let collection = openCollection({ left: leaving.signal });
  const { inObs } = createCollectionsInObs(() => collection);
  const inTurn = createInTurn();
  const scene: Scene = { version: 1, sources: [], audio: { micLevel: 1, overlayLevel: 1 } };
  const applyScene = vi.fn(async () => undefined);
  const takeInEdits = async () => true;
  const world = {
    handle: { applyScene, itemIds: () => new Map(), ws: { collection: () => collection } },
    service: { withEdits: () => scene, readSince: () => [] },
  };
  const { build, onOpened } = createBuilder({
    ...world,
    inObs,
    inTurn,
    takeInEdits,
    missed: createMissedPresses(),
  } as unknown as BuilderWorld);
  applyScene.mockImplementationOnce(async () => {
    leaving.abort();
    throw new Error('the scene is gone');
  });
  await expect(build({ id: 1, name: undefined, scene, askedAt: 0 }, true)).rejects.toThrow('gone');
  const open = (isHome: boolean) => {
    collection = openCollection({ isHome });
    onOpened();
  };
  open(false);
  expect(applyScene).toHaveBeenCalledTimes(1);
  open(true);
  await inTurn(async () => expect(applyScene).toHaveBeenCalledTimes(2));
  expect(inObs().shown(1)).toBeDefined();
});

test('what the streamer has deleted in OBS is gone again when they return to its window, except for the scene on air', async () => {
  const inObs = createScenesInObs();
  for (const id of [2, 3]) {
    inObs.noteGone(id);
    inObs.noteBuild(id);
  }
  const done: string[] = [];
  const { removeRebuilt, onBack } = createBuilder({
    handle: { ws: { collection: openCollection } },
    obs: {
      requestScenes: async () => ({ currentProgramSceneName: 'VeskStream-3' }),
      removeScene: async (name: string) => void done.push(`remove ${name}`),
    },
    inObs: () => inObs,
    inTurn: createInTurn(),
    service: { read: async (id: number) => void done.push(`update ${id}`) },
    takeInEdits: async (id: number) => void done.push(`read ${id}`),
  } as unknown as BuilderWorld);
  await removeRebuilt();
  await removeRebuilt();
  expect(done).toEqual(['read 2', 'remove VeskStream-2']);
  inObs.noteBack(2);
  onBack(2);
  expect(done.at(-1)).toBe('update 2');
});
