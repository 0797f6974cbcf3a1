import { expect, test, vi } from 'vitest';
import type { ObsData, ObsEvent } from '../connection/obs-client.ts';
import { subscribeObsEvents } from './events.ts';
import { createObsControls, type ObsControls } from './obs-controls.ts';

/** A stand-in for OBS that refuses every request without an answer in `answers`. */
function setUp(answers: Record<string, ObsData> = {}) {
  const sent: [type: string, data: ObsData][] = [];
  const request = async (type: string, data: ObsData = {}) => {
    sent.push([type, data]);
    const answer = answers[type];
    if (!answer) throw new Error(`${type} refused`);
    return answer;
  };
  return { sent, live: createObsControls({ request }) };
}

const item = { sceneName: 'Game', sceneItemId: 0 };
const filter = ['Mic', 'Gain'] as const;

test.each<[string, (live: ObsControls) => Promise<unknown>, string]>([
  ['an empty name', (live) => live.setProgramScene(''), 'bad_args'],
  ['no input', (live) => live.setInputMute(undefined, true), 'bad_args'],
  ['a filter without a name', (live) => live.removeFilter('Mic', ''), 'bad_args'],
  ['a filter named by a number', (live) => live.removeFilter('Mic', 7), 'buildRemoveFilter: filterName required'],
  [
    'an index that is no whole number',
    (live) => live.setFilterIndex(...filter, 1.5),
    'buildSetFilterIndex: index must be a non-negative integer',
  ],
  ['an input without a scene', (live) => live.addInput({ inputKind: 'image_source' }), 'no_scene'],
  [
    'an item id as text',
    (live) => live.removeSceneItem({ ...item, sceneItemId: '1' }),
    'sceneItemId required (finite number)',
  ],
  ['an item without a scene', (live) => live.removeSceneItem({ sceneItemId: 1 }), 'sceneName required'],
  [
    'a scale of 0',
    (live) => live.setSceneItemTransform({ ...item, transform: { positionX: 5, scaleY: 0 } }),
    'buildSetItemTransform: scaleY must be a finite non-zero number',
  ],
  [
    'a transform without values',
    (live) => live.setSceneItemTransform({ ...item, transform: { positionX: null } }),
    'buildSetItemTransform: transform must set at least one field',
  ],
])('%s is refused before OBS is asked', async (_case, run, error) => {
  const { live, sent } = setUp();
  expect(await run(live)).toEqual({ ok: false, error });
  expect(sent).toEqual([]);
});

test.each([
  [{}, { imageFormat: 'jpg', imageWidth: 640 }],
  [
    { format: 'PNG', width: 4000, quality: 150 },
    { imageFormat: 'png', imageWidth: 960, imageCompressionQuality: 100 },
  ],
  [
    { format: 'gif', width: 0.4, quality: 'x' },
    { imageFormat: 'jpg', imageWidth: 1 },
  ],
  [
    { width: 300, height: 2000 },
    { imageFormat: 'jpg', imageHeight: 540 },
  ],
  [
    { width: 'wide', height: 3 },
    { imageFormat: 'jpg', imageHeight: 8 },
  ],
])('a page that wants the still frame %j gets one in a valid size and format', async (wanted, asked) => {
  const { live, sent } = setUp({
    GetCurrentProgramScene: { currentProgramSceneName: 'Game' },
    GetSourceScreenshot: { imageData: 'data:image' },
  });
  expect(await live.screenshot(wanted)).toEqual({ ok: true, dataUri: 'data:image' });
  expect(sent.at(-1)).toEqual(['GetSourceScreenshot', { sourceName: 'Game', ...asked }]);
});

test('no list shows the scene that the app adds for a moment to make OBS save', async () => {
  const scenes = ['Game', '__zorv_mutate_probe__'].map((sceneName) => ({ sceneName }));
  const { live } = setUp({ GetSceneList: { scenes } });
  expect((await live.listScenes()).scenes.map(({ name }) => name)).toEqual(['Game']);
});

test('the webcam is found in a group as well', async () => {
  const { live } = setUp({
    GetVideoSettings: {},
    GetSceneItemList: { sceneItems: [{ sourceName: 'Group', isGroup: true }] },
    GetGroupSceneItemList: { sceneItems: [{ sourceName: 'studio-cam', inputKind: 'dshow_input' }] },
    GetInputSettings: { inputSettings: { video_device_id: 'Cam' } },
  });
  const { items, grouped } = await live.readScene('Game');
  expect(items).toHaveLength(1);
  expect(grouped).toMatchObject([{ sourceName: 'studio-cam', camera: { type: 'camera', deviceId: 'Cam' } }]);
});

test('when OBS refuses a request, lists are empty and other answers hold the reason', async () => {
  const { live } = setUp();
  expect(await live.listScenes()).toEqual({ scenes: [], currentProgramSceneName: null });
  await expect(live.requestScenes()).rejects.toThrow('GetSceneList refused');
  expect(await live.videoSettings()).toEqual({ baseWidth: 1920, baseHeight: 1080 });
  expect(await live.listPropertyItems('Camera', 'device')).toEqual([]);
  expect(await live.getInputVolume('Mic')).toEqual({ ok: false, error: 'GetInputVolume refused' });
  expect(await live.screenshot({})).toEqual({ ok: false, error: 'no_scene' });
});

test('a drag is reported once for each item, also when the listener throws', () => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockReturnValue();
  let emit: (event: ObsEvent) => void = () => {};
  const told: unknown[] = [];
  const unsubscribe = subscribeObsEvents({ onEvent: (listener) => ((emit = listener), () => {}) }, (event) => {
    told.push(event);
    throw new Error('broken');
  });
  const drag = (sceneItemId: number) =>
    emit({ eventType: 'SceneItemTransformChanged', eventData: { sceneName: 'VeskStream-12', sceneItemId } });
  for (let step = 0; step < 30; step++) {
    drag(0);
    if (step < 3) drag(1);
    vi.advanceTimersByTime(16);
  }
  emit({ eventType: 'SceneCreated', eventData: { sceneName: '__zorv_mutate_probe__' } });
  emit({ eventType: 'SceneCreated', eventData: { sceneName: 'Group', isGroup: true } });
  emit({ eventType: 'CurrentProgramSceneChanged', eventData: { sceneName: 'VeskStream-12b' } });
  vi.advanceTimersByTime(250);
  drag(0);
  unsubscribe();
  vi.runAllTimers();
  vi.useRealTimers();

  const moved = { kind: 'scene-item-transformed', sceneName: 'VeskStream-12', zorvSceneId: '12' };
  expect(told).toEqual([
    { ...moved, sceneItemId: 1 },
    { ...moved, sceneItemId: 0 },
    { kind: 'program-scene-changed', sceneName: 'VeskStream-12b', zorvSceneId: null },
  ]);
});

test('in a group an item is moved to the top at the highest: OBS would crash beyond that', async () => {
  const moved: unknown[] = [];
  const live = createObsControls({
    request: (type, data) => {
      if (type === 'GetSceneItemList') return Promise.reject(new Error('not a scene'));
      if (type === 'SetSceneItemIndex') moved.push(data?.sceneItemIndex);
      return Promise.resolve({ sceneItems: [{}, {}] });
    },
  });
  expect(await live.setSceneItemIndex({ ...item, index: 7 })).toEqual({ ok: true });
  expect(moved).toEqual([1]);
});
