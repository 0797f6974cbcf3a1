import { expect, test } from 'vitest';
import { eventually } from '../support/eventually.ts';
import { isWarm, startWithStudio } from './app-with-studio.ts';
import { native, sceneOf } from './scenes.ts';

test('a page adds alerts to a scene, a hotkey shows a scene, and at the end the service learns that OBS has closed', async () => {
  const { service, app } = await startWithStudio();
  service.state.scenes = [1, 2].map((id) => sceneOf(id, [native('game', 'game_capture')]));
  await isWarm(app);
  await eventually(() =>
    app.ask(`document.querySelector('#scenes li') && document.querySelector('.add-alerts').click() === undefined`),
  );
  const alerts = { type: 'alert', overlayToken: 'alert-token', obsName: 'Vesk Alerts', rerouteAudio: true };
  await eventually(() => expect(service.state.scenes[0]?.scene).toMatchObject({ sources: [{ id: 'game' }, alerts] }));

  const hotkey = JSON.stringify({ sceneName: 'VeskStream-2', accelerator: 'F9' });
  expect(await app.ask(`zorv.obs.hotkeys.set(${hotkey})`)).toMatchObject({ active: true, registered: true });
  await app.run((shell) => shell.desk.shortcuts.get('F9')?.());
  const scene = 'VeskStream-2';
  await eventually(async () => expect(await app.ask('zorv.obs.live.programScene()')).toMatchObject({ scene }));

  expect(await app.ask('zorv.studio.openAdvanced()')).toEqual({ ok: true });
  expect(await app.ask('zorv.studio.getAdvancedState()')).toEqual({ open: true });
  expect(await app.ask('zorv.obs.placement.refresh()')).toMatchObject({ ok: true });
  const told = () => service.requests.filter(({ path }) => path === '/api/overlays/placement').at(-1)?.body;
  await eventually(() => expect(told()).toMatchObject({ connected: true, sources: [{ token: 'alert-token' }] }));
  await app.quit();
  expect(told()).toMatchObject({ connected: false, sources: [{ token: 'alert-token' }] });
});
