import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { startSink } from '../../dev/sinks/sink.ts';
import { eventually } from '../support/eventually.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';
import { type ObsProcess, startObs } from './obs-process.ts';

let obs: ObsProcess | undefined;
afterEach(() => obs?.kill());

test('the OBS for tests opens scenes with inputs that only Windows has, and saves them at its end', async () => {
  const base = temporaryFolder();
  const collection = {
    name: 'Given',
    current_scene: 'Game',
    current_program_scene: 'Game',
    scene_order: [{ name: 'Game' }],
    sources: [
      { id: 'scene', name: 'Game', settings: { items: [{ name: 'Camera', id: 1, visible: true }] } },
      { id: 'dshow_input', name: 'Camera', settings: { tone: 440 } },
    ],
  };
  obs = await startObs({ base, collection, profile: { Video: { BaseCX: 640, BaseCY: 360 } } });

  expect(await obs.request('GetVideoSettings')).toMatchObject({ baseWidth: 640, outputWidth: 1280, fpsNumerator: 30 });
  expect(await obs.request('GetSceneItemList', { sceneName: 'Game' })).toMatchObject({
    sceneItems: [{ sourceName: 'Camera', inputKind: 'dshow_input', sceneItemTransform: { sourceWidth: 1920 } }],
  });
  expect(
    await obs.request('GetInputPropertiesListPropertyItems', { inputName: 'Camera', propertyName: 'video_device_id' }),
  ).toMatchObject({ propertyItems: [{ itemName: 'Test Camera' }, { itemName: 'Second Camera' }] });
  await expect(obs.request('GetInputMute', { inputName: 'Nobody' })).rejects.toThrow('600');

  await obs.request('StartVirtualCam');
  await obs.request('CreateScene', { sceneName: 'Second' });
  const seen = obs.events;
  await eventually(() => expect(seen.map(({ eventType }) => eventType)).toContain('SceneCreated'));
  await obs.stop();

  obs = await startObs({ base, collection: { ...collection, name: 'Other' } });
  await obs.request('SetCurrentSceneCollection', { sceneCollectionName: 'Given' });
  expect(await obs.request('GetSceneList')).toMatchObject({ scenes: [{ sceneName: 'Second' }, { sceneName: 'Game' }] });
});

test('the OBS for tests stays invisible on a desktop, unless a variable asks for its window', async () => {
  // This display doesn't exist, so OBS can start only if it opens no window there.
  vi.stubEnv('DISPLAY', ':4321');
  onTestFinished(() => void vi.unstubAllEnvs());
  obs = await startObs({ base: temporaryFolder() });
  vi.stubEnv('RERUDUDI_OBS_NO_HIDE', '1');
  await expect(startObs({ base: temporaryFolder() })).rejects.toThrow('display :4321');
});

test('the OBS for tests streams to the given address, with a key frame each second', async () => {
  const sink = await startSink();
  obs = await startObs({
    base: temporaryFolder(),
    stream: { server: `rtmp://127.0.0.1:${sink.port}/live`, key: 'one' },
  });
  await obs.request('StartStream');
  const stream = await eventually(() => sink.streams.find(({ keyFrames }) => keyFrames > 2) ?? false);
  expect(stream.path).toBe('/live/one');
  expect(stream.keyFrames).toBe(Math.ceil(stream.video.messages / 30));
  await obs.request('StopStream');
  await eventually(() => expect(stream.end?.how).toBe('unpublished'));
  await sink.kill();
});
