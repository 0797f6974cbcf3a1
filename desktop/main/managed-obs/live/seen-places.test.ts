import { expect, test } from 'vitest';
import type { ObsEvent } from '../connection/obs-client.ts';
import { SeenPlaces } from './seen-places.ts';

/** An OBS that shows the scene "Live" with a logo and a clock. */
function startObs(baseWidth = 1920) {
  const places = new Map([
    [1, 10],
    [2, 20],
  ]);
  const request = async (type: string, data: { sceneItemId?: number; sceneItemTransform?: object } = {}) => {
    if (type === 'SetSceneItemTransform') {
      places.set(Number(data.sceneItemId), Number(Object.values(data.sceneItemTransform ?? {})[0]));
    }
    const sceneItems = [...places].map(([sceneItemId, positionX]) => {
      return { sceneItemId, sourceName: sceneItemId === 1 ? 'Logo' : 'Clock', sceneItemTransform: { positionX } };
    });
    return { currentProgramSceneName: 'Live', baseWidth, baseHeight: 1080, sceneItems };
  };
  return { obs: { request }, places, isAt: () => [...places.values()] };
}

const moved: ObsEvent = { eventType: 'SceneItemTransformChanged', eventData: { sceneName: 'Live', sceneItemId: 1 } };
const taken: ObsEvent = { eventType: 'CurrentProgramSceneChanged', eventData: { sceneName: 'Live' } };

test.each<[string, readonly ObsEvent[], string | undefined, number, number]>([
  ['the old place if it was only moved in the preview', [moved], 'Live', 1920, 10],
  ['the new place if viewers saw it there before', [moved, taken], 'Live', 1920, 500],
  ['the new place if another scene was chosen since', [moved], undefined, 1920, 500],
  ['the new place if the picture has another size now', [moved], 'Live', 1280, 500],
])('after a crash of OBS in studio mode, viewers see a logo at %s', async (_what, events, scene, width, expected) => {
  const before = startObs();
  const seen = new SeenPlaces();
  await seen.look(before.obs);
  before.places.set(1, 500);
  for (const event of events) seen.hear(event, before.obs);
  await new Promise(setImmediate);

  const after = startObs(width);
  after.places.set(1, 500);
  await seen.restore(after.obs, scene, new Map());
  expect(after.isAt()).toEqual([expected, 20]);
  await seen.prepareAgain(after.obs);
  expect(after.isAt()).toEqual([500, 20]);
});
