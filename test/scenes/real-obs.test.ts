/*
 * Runs OBS on scene collections that the app has built and compares what OBS reports or saves with
 * what went in. The first two tests build theirs with `managedCollection`, stop OBS, and turn its
 * saved file back into the app's model with `readCollectionSceneToModel`; the first also compares
 * the items in the running OBS with the ops they came from. The last test looks at the running OBS
 * alone, because it is about the names in an export. The tests share `obs`, through which the hook
 * ends the process after each of them.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { readCollectionSceneToModel } from '#shared/obs-import/obs-scene-read.ts';
import type { ObsSceneOp } from '#shared/obs-import/obs-scene-op.ts';
import { listOf, recordOf } from '#shared/outside-data.ts';
import { ADAPTERS } from '#shared/scene-io/index.ts';
import type { Scene, SceneSource } from '#shared/scene-schema/scene.ts';
import { randomScene } from '#shared/testing/random-scene.ts';
import { seededRandom } from '#shared/testing/random.ts';
import { type ObsProcess, startObs } from '../obs/obs-process.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';
import { managedCollection, sceneOps } from './managed-collection.ts';

/**
 * Kept outside the tests so that the hook can end OBS even when a check fails before `obs.stop()`.
 * The hook also runs after a test that has stopped OBS itself.
 */
let obs: ObsProcess | undefined;
afterEach(() => obs?.kill());

const audio = { micLevel: 0.8, overlayLevel: 0.4 };
/**
 * As large as the canvas that the first test sets in its profile. With z = 0 it lies below all
 * that `placed` returns here, since that is called with 1 or more.
 */
const camera = { id: 'camera', type: 'camera', x: 0, y: 0, w: 1920, h: 1080, z: 0, visible: true } as const;
const style = { font: 'Inter', size: 64, color: '#ffffff', bold: true, align: 'left', bg: 'transparent' };

/** No two sources get the same position and size. */
function placed(z: number) {
  // For z = 1 this is x 40, y -5, w 311, h 187, so the first source begins a little above the
  // canvas. For z = 14, the highest in use, it is x 560, y 320, w 441, h 317.
  return { x: 40 * z, y: 25 * z - 30, w: 301 + 10 * z, h: 177 + 10 * z, z, visible: true };
}

/** A source of each type that the app can write to a file for OBS and read back. */
const survivors: readonly SceneSource[] = [
  { ...camera, deviceId: 'Test Camera:usb-1' },
  { id: 'title', obsName: 'Title', type: 'text', text: 'Gleich geht’s los 🎬 & 100%', style, ...placed(1) },
  { id: 'logo', obsName: 'Logo', type: 'image', url: 'https://cdn.example/logo.png?v=1&w=2', ...placed(2) },
  { id: 'clock', obsName: 'Clock', type: 'browser', url: 'https://clock.example/#utc', ...placed(3) },
  { id: 'alerts', obsName: 'Alerts', type: 'alert', overlayToken: 'tok_1', ...placed(4) },
  { id: 'goal', obsName: 'Goal', type: 'widget', overlayToken: 'tok_2', ...placed(5) },
  { id: 'speech', obsName: 'Speech', type: 'tts', overlayToken: 'tok_3', ...placed(6) },
];

/** An overlay comes back from OBS's file as the address of its web page. */
function afterTheTrip(source: SceneSource): object {
  // Sources without a token come back as they were. From the others the token is taken out and
  // lives on only in the address: `tok_1` ends up as `?t=tok_1`, while id, name and place stay.
  if (!('overlayToken' in source)) return source;
  const { overlayToken, ...rest } = source;
  return { ...rest, type: 'browser', url: `https://vesk.example/o/render?t=${overlayToken}` };
}

/** The types of OBS sources that the app can't import, each with the reason that the streamer is told. */
const reasons = {
  game_capture: 'game capture can’t render in Vesk',
  window_capture: 'window capture can’t render in Vesk',
  monitor_capture: 'display capture can’t render in Vesk',
  color_source_v3: 'color sources aren’t supported yet',
  text_ft2_source_v2: 'text sources aren’t supported yet',
  image_source: 'image needs explicit size (re-add in Vesk)',
  slideshow: 'slideshow isn’t supported',
  wasapi_input_capture: 'wasapi_input_capture isn’t supported',
};
/**
 * The survivors have z from 0 to 6, so these go on from 7 and no two sources of `full` share a z.
 * The order of the keys in `reasons` becomes the order of the sources, and the first test expects
 * `obsRaw` in that same order.
 */
const captures = Object.keys(reasons).map((obsKind, index): SceneSource => {
  return { id: obsKind, type: 'obs-native', obsKind, nativeSettings: { file: '/a.png' }, ...placed(7 + index) };
});

const full: Scene = { version: 1, sources: [...survivors, ...captures], audio };
const feed: Scene = { version: 1, sources: [{ ...camera, type: 'studio-input' }], audio };

test('OBS shows scenes as the app has written them, and the app can read the file that OBS saves', async () => {
  const base = temporaryFolder();
  // The numbers end up in the names of the scenes, `VeskStream-12` and `VeskStream-3`, under which
  // the checks below look for them.
  const scenes = [sceneOps(12, full), sceneOps(3, feed)];
  obs = await startObs({
    base,
    collection: { ...managedCollection(scenes, 'VeskStream-3') },
    profile: { Video: { BaseCX: 1920, BaseCY: 1080 } },
  });
  // The current scene is the second in the list, so an OBS that simply began with the first one
  // would fail here.
  expect(await obs.request('GetSceneList')).toMatchObject({ currentProgramSceneName: 'VeskStream-3' });
  for (const { obsName, ops } of scenes) expect(await itemsInObs(obs, obsName)).toEqual(itemsOf(ops));
  // The requests above need a running OBS. The file is read only after OBS has stopped and no
  // longer writes to it.
  await obs.stop();

  const saved = savedCollection(base);
  expect(readCollectionSceneToModel(saved, 'VeskStream-3', { prevScene: feed })).toEqual(feed);
  // Of the sources in `full`, only the survivors may remain in `sources`. Each capture must turn
  // up in `obsRaw` with its reason; since the lists are compared by position, a missing,
  // additional or moved entry fails.
  expect(readCollectionSceneToModel(saved, 'VeskStream-12', { prevScene: full })).toEqual({
    version: 1,
    sources: survivors.map(afterTheTrip),
    audio,
    liveManaged: true,
    obsRaw: Object.values(reasons).map((reason) => expect.objectContaining({ reason })),
  });
});

test('OBS saves random scenes unchanged, whatever their names and settings are', async () => {
  const base = temporaryFolder();
  // The seed is also the number of the scene. If the message says `scene 17`,
  // `randomScene(seededRandom(17))` makes that scene again.
  const scenes = Array.from({ length: 40 }, (_, id) => randomScene(seededRandom(id)));
  const collection = { ...managedCollection(scenes.map((scene, id) => sceneOps(id, scene))) };
  obs = await startObs({ base, collection });
  await obs.stop();
  const saved = savedCollection(base);
  for (const [id, scene] of scenes.entries()) {
    // Reads the saved file and the collection that OBS was given in the same way and with the same
    // `prevScene`. What the reader changes or drops in both cancels out, so a difference comes
    // from OBS.
    const read = (file: unknown) => readCollectionSceneToModel(file, `VeskStream-${id}`, { prevScene: scene });
    expect(read(saved), `scene ${id}`).toEqual(read(collection));
  }
});

test('OBS can open exported scenes even if a scene and a source have the same name', async () => {
  const page = { id: 'a', type: 'browser', url: 'https://a.example', ...placed(1) } as const;
  // Neither source has an `obsName`, so the export has to find names for them. The scene is
  // exported twice under one name to make the clash worse.
  const scene: Scene = { version: 1, sources: [camera, page], audio };
  const collection = ADAPTERS.obs.build({
    name: 'Export',
    scenes: [
      { name: 'Browser', scene },
      { name: 'Browser', scene },
    ],
  });
  obs = await startObs({ base: temporaryFolder(), collection });
  const { x, y, w, h } = page;
  // Two scenes and two pages compete for the name `Browser`. The scenes keep `Browser` and
  // `Browser 2`, and the pages get the next free numbers, 3 and 4. The empty object accepts the
  // camera whatever it looks like, but the list must still have two items.
  expect(await itemsInObs(obs, 'Browser')).toMatchObject([{}, { name: 'Browser 3', x, y, w, h }]);
  expect(await itemsInObs(obs, 'Browser 2')).toMatchObject([{}, { name: 'Browser 4', x, y, w, h }]);
});

/**
 * Call this only after `obs.stop()`. It throws if OBS has left no file under this name.
 */
function savedCollection(base: string): unknown {
  return JSON.parse(readFileSync(join(base, 'config/obs-studio/basic/scenes/VeskStream.json'), 'utf8'));
}

/** The lowest item comes first. */
async function itemsInObs(connection: ObsProcess, sceneName: string) {
  const { sceneItems } = await connection.request('GetSceneItemList', { sceneName });
  return listOf(sceneItems)
    .map(recordOf)
    .toSorted((a, b) => Number(a.sceneItemIndex) - Number(b.sceneItemIndex))
    .map(({ sourceName, sceneItemTransform }) => {
      const transform = recordOf(sceneItemTransform);
      // Uses the keys of `itemsOf`, so that both lists can be compared whole. Width and height are
      // those of the bounding box; the picture inside may be smaller, because OBS keeps its
      // proportions when it fits it in.
      return {
        name: sourceName,
        x: transform.positionX,
        y: transform.positionY,
        w: transform.boundsWidth,
        h: transform.boundsHeight,
        fit: transform.boundsType,
        align: transform.boundsAlignment,
      };
    });
}

/**
 * Tells what `itemsInObs` should find after these ops. Place and order are in separate ops, so the
 * indexes are collected by name first and the transforms sorted by them. An item without an index
 * counts as 0, and items with the same index keep the order of their ops. Each item must have the
 * same fit and alignment.
 */
function itemsOf(ops: readonly ObsSceneOp[]) {
  const indexes = new Map(ops.flatMap((op) => (op.op === 'order' ? [[op.inputName, op.index]] : [])));
  return ops
    .filter((op) => op.op === 'transform')
    .toSorted((a, b) => (indexes.get(a.inputName) ?? 0) - (indexes.get(b.inputName) ?? 0))
    .map(({ inputName, x, y, w, h }) => ({ name: inputName, x, y, w, h, fit: 'OBS_BOUNDS_SCALE_INNER', align: 5 }));
}
