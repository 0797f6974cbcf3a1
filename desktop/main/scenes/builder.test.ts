import { expect, test, vi } from 'vitest';
import { createInTurn } from '#shared/in-turn.ts';
import type { Scene } from '#shared/scene-schema/scene.ts';
import { openCollection } from '../../../test/support/open-collection.ts';
import type { ObsData } from '../managed-obs/connection/obs-client.ts';
import { type BuilderWorld, createBuilder } from './builder.ts';
import { createCollectionsInObs, createScenesInObs } from './in-obs.ts';
import { createMissedPresses } from './missed-presses.ts';

const scene: Scene = { version: 1, sources: [], audio: { micLevel: 1, overlayLevel: 1 } };
const row = { id: 1, name: undefined, scene, askedAt: 0 };

/** A builder whose OBS has the scene 1 in each scene collection, unless `names` are others. */
function startAtHome(names: readonly string[] = ['VeskStream-1']) {
  const leaving = new AbortController();
  let collection = openCollection({ left: leaving.signal });
  const { inObs } = createCollectionsInObs(() => collection);
  const inTurn = createInTurn();
  const applyScene = vi.fn(async () => undefined);
  const { build, onOpened } = createBuilder({
    handle: { applyScene, itemIds: () => new Map(), ws: { collection: () => collection } },
    obs: { requestScenes: async () => ({ scenes: names.map((name) => ({ name })) }) },
    service: { withEdits: (told: typeof row) => told.scene, readSince: () => [row] },
    inObs,
    inTurn,
    takeInEdits: async () => true,
    missed: createMissedPresses(),
  } as unknown as BuilderWorld);
  const open = (isHome: boolean) => {
    leaving.abort();
    collection = openCollection({ isHome });
    onOpened();
    return inTurn(async () => undefined);
  };
  return { applyScene, build, open, leave: () => leaving.abort(), inObs };
}

test('a build that another scene collection has interrupted goes on once OBS returns to the first collection', async () => {
  const { applyScene, build, open, leave, inObs } = startAtHome();
  applyScene.mockImplementationOnce(async () => {
    leave();
    throw new Error('the scene is gone');
  });
  await expect(build(row, true)).rejects.toThrow('gone');
  await open(false);
  expect(applyScene).toHaveBeenCalledTimes(1);
  await open(true);
  expect(applyScene).toHaveBeenCalledTimes(2);
  expect(inObs().shown(1)).toBeDefined();
});

test("a scene that a page saves leaves its copy in the streamer's own collection alone, and is built at home later", async () => {
  const { applyScene, build, open } = startAtHome();
  await open(false);
  await build(row);
  expect(applyScene).not.toHaveBeenCalled();
  await open(true);
  expect(applyScene).toHaveBeenCalledOnce();
});

test('a source that the streamer hides again while OBS is still adding it stays hidden', async () => {
  const source = { id: 'a', type: 'browser', x: 0, y: 0, w: 1, h: 1, visible: false };
  const withSource = { ...scene, sources: [source] } as unknown as Scene;
  const { inObs } = createCollectionsInObs(openCollection);
  const edits = vi.fn(async () => true);
  const shown: unknown[] = [];
  const { setOverlay } = createBuilder({
    handle: {
      applyScene: async () => void shown.push(true),
      itemIds: () => new Map([['s1-a', 7]]),
      ws: { collection: openCollection },
    },
    obs: { ask: async (_type: string, { sceneItemEnabled }: ObsData) => shown.push(sceneItemEnabled) },
    service: { latest: () => withSource },
    inObs,
    inTurn: createInTurn(),
    takeInEdits: edits,
    reapplySound: async () => undefined,
    missed: createMissedPresses(),
  } as unknown as BuilderWorld);
  inObs().recordBuild(1, withSource, new Map());
  const press = (visible: boolean) => setOverlay({ sceneId: 1, sourceId: 'a', visible });
  const first = press(true);
  const again = press(true);
  edits
    .mockImplementationOnce(async () => true)
    .mockImplementationOnce(async () => {
      await press(false);
      return true;
    });
  await Promise.all([first, again]);
  expect(shown).toEqual([true, false]);
});

test.each([
  ['stays as it is in OBS', ['VeskStream-1'], false],
  ['is built anew if OBS has lost it', [], true],
])('a scene with a group %s', async (_what, names, fromModel) => {
  const { applyScene, build, inObs } = startAtHome(names);
  const withGroup: Scene = { ...scene, liveManaged: true, obsRaw: [{ sourceName: 'Group' }] };
  inObs().recordBuild(1, withGroup, new Map([['Group', 1]]));
  await build({ ...row, scene: withGroup });
  expect(applyScene).toHaveBeenCalledWith(1, withGroup, expect.objectContaining({ fromModel }));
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
