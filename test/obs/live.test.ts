/** What pages can read and edit in the running OBS. */
import { afterEach, expect, test } from 'vitest';
import { createLiveObs } from '../../desktop/main/managed-obs/live/live-obs.ts';
import { editingHandlers } from '../../desktop/main/scenes/editing/editing-handlers.ts';
import { startSink } from '../../dev/sinks/sink.ts';
import { spoilJson } from '../../shared/testing/random-json.ts';
import { seededRandom } from '../../shared/testing/random.ts';
import { eventually } from '../support/eventually.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';
import { type ObsProcess, startObs } from './obs-process.ts';

let obs: ObsProcess | undefined;
afterEach(() => obs?.kill());

type Handler = (argument?: unknown) => Promise<Record<string, unknown>>;

async function setUp(options: object = {}) {
  const started = await startObs({ base: temporaryFolder(), ...options });
  obs = started;
  const handlers = editingHandlers(() => createLiveObs(started)) as unknown as Record<string, Handler>;
  const ask = (member: string, argument?: unknown) => handlers[`obs.live.${member}`]?.(argument);
  return { started, handlers, ask };
}

test('what a page edits stands in OBS, and what it reads is what OBS says', async () => {
  const { started, handlers, ask } = await setUp();
  const done = { ok: true };
  expect(await ask('programScene')).toEqual({ ok: true, scene: 'Scene' });
  expect(await ask('videoSettings')).toEqual({ ok: true, baseWidth: 1280, baseHeight: 720 });
  expect(await ask('inputKinds')).toMatchObject({
    kinds: expect.arrayContaining([{ id: 'color_source_v3', label: 'Color source v3' }]),
  });
  // OBS 29 can't list the kinds of filters yet.
  expect(await ask('filterKinds')).toMatchObject({ ok: true });

  const webcam = { inputKind: 'dshow_input', name: ' Webcam ' };
  await ask('addInput', webcam);
  const overrides = { width: 100, height: 50 };
  const second = await ask('addInput', { inputKind: 'color_source_v3', name: 'Webcam', overrides });
  expect(second).toEqual({ ok: true, inputName: 'Webcam 2', sceneItemId: 2 });
  expect(await ask('inputs')).toMatchObject({
    inputs: expect.arrayContaining([{ name: 'Webcam', kind: 'dshow_input' }]),
  });
  const inputName = 'Webcam 2';
  expect(await ask('setInputSettings', { inputName, settings: { width: 200 } })).toEqual(done);
  expect(await ask('inputSettings', inputName)).toMatchObject({
    kind: 'color_source_v3',
    settings: { width: 200, height: 50 },
  });
  expect(await ask('inputDefaults', 'color_source_v3')).toMatchObject({ settings: { height: 1080 } });
  expect(await ask('propertyItems', { inputName: 'Webcam', propertyName: 'video_device_id' })).toMatchObject({
    items: [{ label: 'Test Camera' }, { label: 'Second Camera' }],
  });
  expect(await ask('setInputVolume', { inputName: 'Webcam', mul: '0.5' })).toEqual(done);
  expect(await ask('getInputVolume', 'Webcam')).toMatchObject({ mul: 0.5, db: expect.closeTo(-6.02) });
  expect(await ask('setInputMute', { inputName: 'Webcam', muted: 1 })).toEqual(done);
  expect(await ask('getInputMute', 'Webcam')).toEqual({ ok: true, muted: true });

  const sceneItemId = 2;
  const transform = { positionX: 10, rotation: '90' };
  expect(await ask('setSceneItemTransform', { sceneItemId, transform })).toEqual(done);
  expect(await ask('sceneItemTransform', { sceneItemId })).toMatchObject({
    transform: { positionX: 10, positionY: 0, scaleX: 1, rotation: 90, sourceWidth: 200 },
  });
  expect(await ask('setSceneItemEnabled', { sceneItemId, enabled: false })).toEqual(done);
  expect(await ask('setSceneItemLocked', { sceneItemId, locked: true })).toEqual(done);
  expect(await ask('duplicateSceneItem', { sceneItemId })).toEqual({ ok: true, sceneItemId: 3 });
  expect(await ask('setSceneItemIndex', { sceneItemId: 3, index: 0 })).toEqual(done);
  expect(await ask('sceneItems')).toMatchObject({
    scene: 'Scene',
    items: [{ id: 3 }, { id: 1, enabled: true }, { id: 2, enabled: false, name: inputName }],
  });
  const { sceneItemLocked } = await started.request('GetSceneItemLocked', { sceneName: 'Scene', sceneItemId });
  expect(sceneItemLocked).toBe(true);
  expect(await ask('removeSceneItem', { sceneItemId: 3 })).toEqual(done);

  const filterName = 'Gain filter';
  const gain = { inputName: 'Webcam', filterName };
  const newFilter = { inputName: 'Webcam', kind: 'gain_filter', settings: { db: 3 } };
  expect(await ask('addFilter', newFilter)).toEqual({ ok: true, filterName });
  await ask('addFilter', { inputName: 'Webcam', kind: 'gain_filter' });
  expect(await ask('setFilterIndex', { ...gain, index: 1 })).toEqual(done);
  expect(await ask('setFilterEnabled', { ...gain, enabled: false })).toEqual(done);
  expect(await ask('setFilterSettings', { ...gain, settings: { other: 1 } })).toEqual(done);
  expect(await ask('filter', gain)).toEqual({
    ok: true,
    kind: 'gain_filter',
    enabled: false,
    index: 1,
    settings: expect.objectContaining({ db: 3, other: 1 }),
  });
  expect(await ask('removeFilter', gain)).toEqual(done);
  expect(await ask('sourceFilters', 'Webcam')).toMatchObject({ filters: [{ name: 'Gain filter 2' }] });
  expect(await ask('filterDefaults', 'gain_filter')).toMatchObject({ settings: { db: 0 } });

  await started.request('CreateScene', { sceneName: 'Another' });
  expect(await ask('setProgramScene', { sceneName: 'Another' })).toEqual(done);
  expect(await ask('sceneList')).toMatchObject({
    scenes: [{ name: 'Another' }, { name: 'Scene' }],
    currentProgramSceneName: 'Another',
  });
  expect(await ask('screenshot', { width: 64 })).toMatchObject({ dataUri: expect.stringMatching(/^data:image\/jpg/) });
  expect(await handlers['obs.listVideoCaptureDevices']?.()).toMatchObject({ devices: [{ label: 'Test Camera' }, {}] });
  expect(await ask('stats')).toMatchObject({ stats: { activeFps: expect.any(Number) } });
});

test('a thousand senseless calls of pages are all answered, and OBS goes on streaming', async () => {
  const sink = await startSink();
  const stream = { server: `rtmp://127.0.0.1:${sink.port}/live`, key: 'one' };
  const { started, handlers } = await setUp({ stream });
  await started.request('StartStream');
  const random = seededRandom(17);
  const names: [string, ...string[]] = [
    'Scene',
    'Color source v3',
    'Gain filter',
    '',
    'No such name',
    '\ud800',
    'nul \0 nul',
  ];
  const kinds: [string, ...string[]] = ['color_source_v3', 'gain_filter', 'image_source', 'no_such_kind'];
  const numbers: [number, ...number[]] = [0, 1, 2, 5000, -1, 1.5, 1e300, 2 ** 63];
  const sensible = () => ({
    sceneName: random.chance(0.7) ? undefined : random.pick(names),
    name: random.pick(names),
    inputName: random.pick(names),
    filterName: random.pick(names),
    inputKind: random.pick(kinds),
    kind: random.pick(kinds),
    sceneItemId: random.int(0, 20),
    index: random.pick(numbers),
    mul: random.pick(numbers),
    width: random.pick(numbers),
    enabled: random.chance(0.5),
    transform: { positionX: random.pick(numbers), scaleX: random.pick(numbers) },
    settings: { width: random.pick(numbers), deep: [random.pick(names)] },
    overrides: { height: random.pick(numbers) },
  });
  const [first = '', ...others] = Object.keys(handlers).filter((channel) => channel.startsWith('obs.live'));
  const channels: [string, ...string[]] = [first, ...others];
  const takesText = /programScene|sceneItems$|inputSettings|inputDefaults|get|sourceFilters|filterDefaults/;
  for (let calls = 0; calls < 1000; calls += 10) {
    const answers = await Promise.all(
      Array.from({ length: 10 }, async () => {
        const channel = random.pick(channels);
        const argument = takesText.test(channel) ? random.pick(names) || undefined : spoilJson(sensible(), random);
        return handlers[channel]?.(argument ?? {});
      }),
    );
    expect(answers.every((answer) => typeof answer?.ok === 'boolean')).toBe(true);
  }
  const keyFrames = sink.latest?.keyFrames ?? 0;
  await eventually(() => expect(sink.latest?.keyFrames).toBeGreaterThan(keyFrames));
  expect(sink.streams).toHaveLength(1);
  await sink.kill();
});
