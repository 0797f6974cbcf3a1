import { expect, test } from 'vitest';
import { eventually } from '../support/eventually.ts';
import { isWarm, startWithStudio } from './app-with-studio.ts';
import { native, sceneOf, text } from './scenes.ts';

test("a page can switch scenes, hide an overlay and change OBS, and gets OBS's events", async () => {
  const { service, app } = await startWithStudio({ width: 1280, height: 720 });
  const banner = { ...text('banner', '#ff0000', { h: 200 }), text: 'Hello' };
  service.state.scenes = [sceneOf(1, [banner]), sceneOf(2, [native('game', 'game_capture')])];
  await isWarm(app);
  const live = (call: string) => app.ask(`zorv.obs.live.${call}`);
  await app.ask('globalThis.heard = []; void zorv.studio.onObsEvent((event) => heard.push(event))');

  await eventually(() => app.ask(`[...document.querySelectorAll('#scenes li button')].at(-1)?.click() ?? true`));
  await eventually(async () => expect(await live('programScene()')).toEqual({ ok: true, scene: 'VeskStream-2' }));
  expect(service.state.activeSceneId).toBe(2);

  await app.ask(`document.querySelector('#scenes input').click()`);
  const items = () => live(`sceneItems('VeskStream-1')`);
  await eventually(async () => expect(await items()).toMatchObject({ items: [{ name: 's1-banner', enabled: false }] }));
  await eventually(() => expect(service.state.scenes[0]?.scene).toMatchObject({ sources: [{ visible: false }] }));

  await live(`setSceneItemTransform({ sceneItemId: 1, transform: { positionX: 640 } })`);
  const moved = { kind: 'scene-item-transformed', sceneName: 'VeskStream-2', sceneItemId: 1, zorvSceneId: '2' };
  await eventually(async () => expect(await app.ask('heard')).toContainEqual(moved));
  await eventually(() => expect(service.state.scenes[1]?.scene).toMatchObject({ sources: [{ x: 960 }] }));
});
