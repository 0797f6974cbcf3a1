/** Calls every function of `zorv.obs.live`. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { connectObs } from '../../desktop/main/managed-obs/connection/obs-client.ts';
import { reimportLocalObsScenes } from '../../desktop/main/managed-obs/profile/local-scenes.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';
import { isWarm, startWithStudio } from './app-with-studio.ts';
import { native, sceneOf } from './scenes.ts';

/** The app has already copied the scenes of the streamer's own OBS into this folder. */
function withOwnScenes(): string {
  const folder = temporaryFolder();
  const items = [{ name: 'Window', id: 1, visible: true }];
  const sources = [
    { id: 'scene', name: 'Game', settings: { items } },
    { id: 'window_capture', name: 'Window', settings: {} },
  ];
  const scenes = join(folder, 'obs-studio/basic/scenes');
  mkdirSync(scenes, { recursive: true });
  const collection = { name: 'Mine', current_scene: 'Game', current_program_scene: 'Game', sources };
  writeFileSync(join(scenes, 'Mine.json'), JSON.stringify(collection));
  vi.stubEnv('APPDATA', folder);
  reimportLocalObsScenes(join(folder, 'obs-root'));
  vi.unstubAllEnvs();
  return folder;
}

test.each([
  ["the service's scenes", 'VeskStream-1', temporaryFolder],
  ["the streamer's own scenes", 'Game', withOwnScenes],
])('a page can change %s in OBS and read them back', async (_case, sceneName, prepare) => {
  const { service, app } = await startWithStudio({ width: 1280, height: 720 }, prepare());
  service.state.scenes = [sceneOf(1, [native('window', 'window_capture')])];
  await isWarm(app);
  expect(app.log().includes('OBS opens its own saved collections')).toBe(sceneName === 'Game');
  const obs = await connectObs((await app.ask('zorv.obs.externalControl.get()')) as never);
  onTestFinished(obs.close);
  const used = new Set<string>();
  const live = (member: string, ...args: unknown[]) => {
    used.add(member);
    return app.ask(`zorv.obs.live.${member}(...${JSON.stringify(args)})`);
  };
  const done = { ok: true };

  expect(await live('programScene')).toEqual({ ok: true, scene: sceneName });
  expect(await live('videoSettings')).toEqual({ ok: true, baseWidth: 1280, baseHeight: 720 });
  const colour = 'color_source_v3';
  expect(await live('inputKinds')).toMatchObject({
    kinds: expect.arrayContaining([{ id: colour, label: 'Color source v3' }]),
  });
  // OBS 29 can't list its filter types, but the app must answer without an error.
  expect(await live('filterKinds')).toMatchObject({ ok: true });

  // The items of a scene.

  const { items } = (await live('sceneItems')) as { items: { id: number }[] };
  expect(items).toHaveLength(1);
  const first = items[0]?.id ?? -1;
  // OBS itself would crash at a position that is too high, so the app must lower the number.
  expect(await live('setSceneItemIndex', { sceneItemId: first, index: 7 })).toEqual(done);
  expect(await live('addInput', { inputKind: 'dshow_input', name: ' Webcam ' })).toMatchObject(done);
  const overrides = { width: 100, height: 50 };
  const inputName = 'Webcam 2';
  const added = await live('addInput', { inputKind: colour, name: 'Webcam', overrides });
  expect(added).toEqual({ ok: true, inputName, sceneItemId: expect.any(Number) });
  const { sceneItemId } = added as { sceneItemId: number };
  const item = { sceneName, sceneItemId };
  const transform = { positionX: 10, rotation: '90' };
  expect(await live('setSceneItemTransform', { sceneItemId, transform })).toEqual(done);
  expect(await live('sceneItemTransform', item)).toMatchObject({
    transform: { positionX: 10, positionY: 0, scaleX: 1, rotation: 90, sourceWidth: 100 },
  });
  expect(await live('setSceneItemEnabled', { sceneItemId, enabled: false })).toEqual(done);
  expect(await live('setSceneItemLocked', { sceneItemId, locked: true })).toEqual(done);
  const copy = (await live('duplicateSceneItem', item)) as { sceneItemId: number };
  expect(await live('setSceneItemIndex', { sceneItemId: copy.sceneItemId, index: 0 })).toEqual(done);
  expect(await live('removeSceneItem', { sceneItemId: first })).toEqual(done);
  expect(await obs.request('GetSceneItemList', { sceneName })).toMatchObject({
    sceneItems: [
      { sceneItemId: copy.sceneItemId, sourceName: inputName },
      { sourceName: 'Webcam', sceneItemEnabled: true },
      { sceneItemId, sceneItemEnabled: false, sceneItemLocked: true, sceneItemTransform: { rotation: 90 } },
    ],
  });

  // Inputs, such as a webcam.

  expect(await live('inputs')).toMatchObject({
    inputs: expect.arrayContaining([{ name: 'Webcam', kind: 'dshow_input' }]),
  });
  expect(await live('setInputSettings', { inputName, settings: { width: 200 } })).toEqual(done);
  const { inputSettings } = await obs.request('GetInputSettings', { inputName });
  expect(inputSettings).toMatchObject({ width: 200, height: 50 });
  expect(await live('inputSettings', inputName)).toEqual({ ok: true, kind: colour, settings: inputSettings });
  expect(await live('inputDefaults', colour)).toMatchObject({ settings: { height: 1080 } });
  expect(await live('propertyItems', { inputName: 'Webcam', propertyName: 'video_device_id' })).toMatchObject({
    items: [{ label: 'Test Camera' }, { label: 'Second Camera' }],
  });
  expect(await app.ask('zorv.obs.listVideoCaptureDevices()')).toMatchObject({
    devices: [{ label: 'Test Camera' }, {}],
  });
  const webcam = { inputName: 'Webcam' };
  expect(await live('setInputVolume', { ...webcam, mul: '0.5' })).toEqual(done);
  expect(await live('getInputVolume', 'Webcam')).toMatchObject({ mul: 0.5, db: expect.closeTo(-6.02) });
  expect(await live('setInputMute', { ...webcam, muted: 1 })).toEqual(done);
  expect(await live('getInputMute', 'Webcam')).toEqual({ ok: true, muted: true });
  expect(await obs.request('GetInputVolume', webcam)).toMatchObject({ inputVolumeMul: 0.5 });
  expect(await obs.request('GetInputMute', webcam)).toEqual({ inputMuted: true });

  // The filters of a source.

  const filterName = 'Gain filter';
  const gain = { ...webcam, filterName };
  const kind = 'gain_filter';
  expect(await live('addFilter', { ...webcam, kind, settings: { db: 3 } })).toEqual({ ok: true, filterName });
  await live('addFilter', { ...webcam, kind });
  expect(await live('setFilterIndex', { ...gain, index: 1 })).toEqual(done);
  expect(await live('setFilterEnabled', { ...gain, enabled: false })).toEqual(done);
  expect(await live('setFilterSettings', { ...gain, settings: { other: 1 } })).toEqual(done);
  const settings = expect.objectContaining({ db: 3, other: 1 });
  expect(await live('filter', 'Webcam', filterName)).toEqual({ ok: true, kind, enabled: false, index: 1, settings });
  expect(await obs.request('GetSourceFilterList', { sourceName: 'Webcam' })).toMatchObject({
    filters: [{ filterName: 'Gain filter 2' }, { filterName, filterEnabled: false, filterSettings: settings }],
  });
  expect(await live('removeFilter', gain)).toEqual(done);
  expect(await live('sourceFilters', 'Webcam')).toMatchObject({ filters: [{ name: 'Gain filter 2' }] });
  expect(await live('filterDefaults', kind)).toMatchObject({ settings: { db: 0 } });

  // Scenes and screenshots.

  await obs.request('CreateScene', { sceneName: 'Another' });
  expect(await live('setProgramScene', { sceneName: 'Another' })).toEqual(done);
  expect(await obs.request('GetCurrentProgramScene')).toMatchObject({ currentProgramSceneName: 'Another' });
  expect(await live('sceneList')).toMatchObject({
    scenes: [{ name: 'Another' }, { name: sceneName }],
    currentProgramSceneName: 'Another',
  });
  expect(await live('screenshot', { width: 64 })).toMatchObject({ dataUri: expect.stringMatching(/^data:image\/jpg/) });
  expect(await live('stats')).toMatchObject({ stats: { activeFps: expect.any(Number) } });

  expect([...used].sort()).toEqual((await app.ask('Object.keys(zorv.obs.live).sort()')) as string[]);
  expect(used.size).toBe(34);
});
