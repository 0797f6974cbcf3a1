/** In OBS's studio mode, the streamer prepares changes before viewers see them. */
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { eventually } from '../support/eventually.ts';
import { type Colour, frameAt } from './colours.ts';
import { native, sceneOf } from './scenes.ts';
import { startScenes } from './start-scenes.ts';

for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockReturnValue();

const ABGR = { red: 0xff0000ff, green: 0xff00ff00, blue: 0xffff0000 };
const plain = (id: string, colour: keyof typeof ABGR, z = 1) => {
  return { ...native(id, 'color_source', {}, z), nativeSettings: { color: ABGR[colour], width: 1920, height: 1080 } };
};

test("in OBS's studio mode viewers see at once when a page hides a source or chooses a scene", async () => {
  const { sink, start } = await startScenes([
    sceneOf(1, [plain('below', 'green'), plain('secret', 'red', 2)]),
    sceneOf(2, [plain('game', 'red')]),
    sceneOf(3, [plain('break', 'blue')]),
  ]);
  const { ask, scenes, stop } = await start();
  const { handlers } = scenes;
  const isSeen = (colour: Colour) => eventually(async () => expect((await frameAt(sink))?.at(0.5, 0.5)).toBe(colour));
  await isSeen('red');
  await ask('SetStudioModeEnabled', { studioModeEnabled: true });
  await handlers['studio.setOverlay']({ id: 1, sourceId: 'secret', visible: false });
  await isSeen('green');
  await ask('SetStudioModeEnabled', { studioModeEnabled: true });
  await handlers['studio.setScene']({ id: 2 });
  await handlers['studio.setScene']({ id: 3 });
  await isSeen('blue');
  await stop();
});

test("after two crashes viewers don't see sources that the streamer had only prepared in OBS's studio mode", async () => {
  const { sink, start } = await startScenes([sceneOf(1, [plain('below', 'green'), plain('prepared', 'red', 2)])]);
  let studio = await start();
  const { ask } = studio;
  const item = { sceneName: 'VeskStream-1' };
  const { sceneItemId } = await ask('GetSceneItemId', { ...item, sourceName: 's1-prepared' });
  await ask('SetSceneItemEnabled', { ...item, sceneItemId, sceneItemEnabled: false });
  await ask('SetStudioModeEnabled', { studioModeEnabled: true });
  await ask('SetSceneItemEnabled', { ...item, sceneItemId, sceneItemEnabled: true });
  const { color } = plain('new', 'blue').nativeSettings;
  const inputSettings = { color, width: 1920, height: 1080 };
  await ask('CreateInput', { ...item, inputName: 'New', inputKind: 'color_source_v3', inputSettings });
  const isSeen = (colour: Colour) => eventually(async () => expect((await frameAt(sink))?.at(0.5, 0.5)).toBe(colour));
  for (let crash = 0; crash < 2; crash += 1) {
    // OBS gets its scenes from the service when it starts again, so the service must first have stored the changed scene.
    await sleep(5000);
    studio.handle.obs.kill('SIGKILL');
    await studio.handle.stop();
    studio = await start({ goesOn: true });
    const isReady = async () => {
      expect(await studio.ask('GetStudioModeEnabled')).toEqual({ studioModeEnabled: true });
      const sceneItems = [true, true, true].map((sceneItemEnabled) => ({ sceneItemEnabled }));
      expect(await studio.ask('GetSceneItemList', item)).toMatchObject({ sceneItems });
    };
    await eventually(isReady);
    await sleep(1000);
    await isSeen('green');
  }
  await studio.ask('TriggerStudioModeTransition');
  await isSeen('blue');
  await studio.stop();
});

test("after a crash viewers see a source where it was, though the streamer had moved and covered it in OBS's studio mode", async () => {
  const { sink, start } = await startScenes([sceneOf(1, [plain('below', 'green'), plain('moved', 'red', 2)])]);
  const { ask, handle } = await start();
  const item = { sceneName: 'VeskStream-1' };
  const { sceneItemId } = await ask('GetSceneItemId', { ...item, sourceName: 's1-moved' });
  const isSeen = (colour: Colour) => eventually(async () => expect((await frameAt(sink))?.at(0.25, 0.5)).toBe(colour));
  await isSeen('red');
  await ask('SetStudioModeEnabled', { studioModeEnabled: true });
  await sleep(500);
  await ask('SetSceneItemTransform', { ...item, sceneItemId, sceneItemTransform: { positionX: 427 } });
  await ask('SetSceneItemIndex', { ...item, sceneItemId, sceneItemIndex: 0 });
  // During this pause the app sends the item's new position to the service, from which the next OBS gets its scenes.
  await sleep(5000);
  handle.obs.kill('SIGKILL');
  await handle.stop();
  const next = await start({ goesOn: true });
  const place = () => next.ask('GetSceneItemTransform', { ...item, sceneItemId });
  await eventually(async () => expect(await place()).toMatchObject({ sceneItemTransform: { positionX: 427 } }));
  await sleep(1000);
  await isSeen('red');
  await next.ask('TriggerStudioModeTransition');
  await isSeen('green');
  await next.stop();
});
