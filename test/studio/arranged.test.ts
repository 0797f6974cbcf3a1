/** What the streamer arranges in OBS looks the same to viewers after an apply, and when the studio is started again. */
import { expect, test, vi } from 'vitest';
import { listOf, recordOf } from '../../shared/outside-data.ts';
import { camera, sceneOf } from './scenes.ts';
import { browser, startScenes } from './start-scenes.ts';

for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockReturnValue();

type Studio = Awaited<ReturnType<Awaited<ReturnType<typeof startScenes>>['start']>>;

const inputName = 'studio-cam';

/** Each item of a scene as viewers see it, the bottom first: its kind, where it lies on the canvas, and how large it is. */
async function look({ ask }: Studio, id: number): Promise<readonly string[]> {
  const { sceneItems } = await ask('GetSceneItemList', { sceneName: `VeskStream-${id}` });
  return listOf(sceneItems)
    .map(recordOf)
    .map(({ inputKind, sceneItemEnabled, sceneItemTransform }) => {
      if (sceneItemEnabled !== true) return `${String(inputKind)} hidden`;
      const transform = recordOf(sceneItemTransform);
      const of = (key: string) => Number(transform[key]);
      const w = of('sourceWidth') - of('cropLeft') - of('cropRight');
      const h = of('sourceHeight') - of('cropTop') - of('cropBottom');
      const fit = Math.min(of('boundsWidth') / w, of('boundsHeight') / h);
      const [x, y] = transform.boundsType === 'OBS_BOUNDS_NONE' ? [of('scaleX'), of('scaleY')] : [fit, fit];
      const place = [of('positionX'), of('positionY'), w * x, h * y].map(Math.round);
      return `${String(inputKind)} ${place.join()}`;
    });
}

test('a webcam stays hidden, above a game, pasted into a corner, and in the resolution that was chosen', async () => {
  const { start } = await startScenes([
    sceneOf(1, [camera()]),
    sceneOf(2, [camera(), browser('a')]),
    sceneOf(3, [browser('b')]),
  ]);
  const first = await start();
  const { ask, scenes } = first;
  const place = (sceneName: string, sceneItemId: unknown, sceneItemTransform: object) =>
    ask('SetSceneItemTransform', { sceneName, sceneItemId, sceneItemTransform });
  const [games, pages, others] = ['VeskStream-1', 'VeskStream-2', 'VeskStream-3'] as const;

  const inputSettings = { video_device_id: 'Second Camera:usb-2', resolution: '1280x720' };
  await ask('SetInputSettings', { inputName, inputSettings });
  await ask('CreateInput', { sceneName: games, inputName: 'Game', inputKind: 'game_capture' });
  const above = await ask('GetSceneItemId', { sceneName: games, sourceName: inputName });
  await ask('SetSceneItemIndex', { sceneName: games, ...above, sceneItemIndex: 1 });
  await place(games, above.sceneItemId, { positionX: 600, boundsWidth: 240, boundsHeight: 135 });
  const hidden = await ask('GetSceneItemId', { sceneName: pages, sourceName: inputName });
  await ask('SetSceneItemEnabled', { sceneName: pages, ...hidden, sceneItemEnabled: false });
  const pasted = await ask('CreateSceneItem', { sceneName: others, sourceName: inputName });
  await place(others, pasted.sceneItemId, { positionX: 600, scaleX: 0.25, scaleY: 0.25 });

  const expected = {
    above: ['game_capture 0,0,1920,1080', 'dshow_input 600,0,240,135'],
    hidden: ['dshow_input hidden', 'browser_source 0,0,854,480'],
    pasted: ['browser_source 0,0,854,480', 'dshow_input 600,0,480,270'],
    settings: expect.objectContaining(inputSettings),
  };
  const arranged = async (studio: Studio) => ({
    above: await look(studio, 1),
    hidden: await look(studio, 2),
    pasted: await look(studio, 3),
    settings: (await studio.ask('GetInputSettings', { inputName })).inputSettings,
  });
  expect(await arranged(first)).toEqual(expected);
  for (const id of [1, 2, 3]) await scenes.handlers['studio.applyScene']({ id, activate: false });
  expect(await arranged(first)).toEqual(expected);
  await first.stop();
  const next = await start();
  expect(await arranged(next)).toEqual(expected);
  await next.stop();
});
