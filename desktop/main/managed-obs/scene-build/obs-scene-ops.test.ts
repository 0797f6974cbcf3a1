import { expect, test } from 'vitest';
import type { ObsSceneOp } from '#shared/obs-import/obs-scene-op.ts';
import { compileScene } from '#shared/scene-compile/compile-scene.ts';
import type { UncheckedScene, UncheckedSource } from '#shared/scene-schema/scene.ts';
import { spoilJson } from '#shared/testing/random-json.ts';
import { randomScene } from '#shared/testing/random-scene.ts';
import { seededRandom } from '#shared/testing/random.ts';
import { buildObsSceneOps, riskiestOverlayId, type ObsSceneOptions } from './obs-scene-ops.ts';

const FEED = 'rtmp://127.0.0.1/studio/key';
const full = { x: 0, y: 0, w: 1920, h: 1080, z: 0, visible: true };
const camera = { id: 'cam', type: 'camera', ...full };
const page = { id: 'page', type: 'browser', url: 'https://x.example', ...full };

function build(sources: readonly UncheckedSource[], options?: ObsSceneOptions): readonly ObsSceneOp[] {
  return buildObsSceneOps({ sources }, FEED, 'VeskStream-12', options).ops;
}
function inputsOf(ops: readonly ObsSceneOp[]) {
  return ops.filter((op) => op.op === 'createInput');
}
const namesOf = (ops: readonly ObsSceneOp[]) => inputsOf(ops).map(({ inputName }) => inputName);

const EXAMPLE = compileScene(
  {
    sources: [
      { id: 'alerts', type: 'alert', overlayToken: 'tok', x: 1440, y: 60, w: 480, h: 270, z: 3, visible: true },
      camera,
      { id: 'title', type: 'text', text: 'Hi', style: {}, x: 100, y: 900, w: 800, h: 120, z: 2, visible: true },
    ],
  },
  'https://vesk.example',
);

test('builds the picture first and the overlays above it, in the canvas’s own pixels', () => {
  const scene = 'VeskStream-12';
  const options = { cameraName: 'studio-cam', idPrefix: 's12-', canvas: { width: 2560, height: 1440 } };
  const feed = {
    input: FEED,
    is_local_file: false,
    reconnect_delay_sec: 2,
    close_when_inactive: false,
    hw_decode: true,
  };
  const title = 'https://vesk.example/o/text?content=Hi&w=800&h=120';
  const alerts = 'https://vesk.example/o/render?t=tok';
  expect(buildObsSceneOps(EXAMPLE, FEED, scene, options)).toEqual({
    sceneName: scene,
    ops: [
      { op: 'ensureScene', scene },
      { op: 'createInput', scene, inputName: 'studio-cam', kind: 'ffmpeg_source', settings: feed },
      { op: 'transform', inputName: 'studio-cam', x: 0, y: 0, w: 2560, h: 1440 },
      { op: 'order', inputName: 'studio-cam', index: 0 },
      {
        op: 'createInput',
        scene,
        inputName: 's12-title',
        kind: 'browser_source',
        settings: { url: title, width: 1067, height: 160 },
        sourceId: 'title',
      },
      { op: 'transform', inputName: 's12-title', x: 133, y: 1200, w: 1067, h: 160 },
      { op: 'order', inputName: 's12-title', index: 1 },
      {
        op: 'createInput',
        scene,
        inputName: 's12-alerts',
        kind: 'browser_source',
        settings: { url: alerts, width: 640, height: 360 },
        sourceId: 'alerts',
      },
      { op: 'transform', inputName: 's12-alerts', x: 1920, y: 80, w: 640, h: 360 },
      { op: 'order', inputName: 's12-alerts', index: 2 },
    ],
  });
});

test.each<[string, UncheckedSource[], string[]]>([
  ['nothing', [], []],
  ['overlays alone', [page], ['page']],
  [
    'the first camera, hidden and without a size',
    [
      { ...camera, visible: false, w: 0 },
      { ...camera, id: 'b' },
    ],
    ['cam'],
  ],
  ['a camera before an earlier studio input', [{ id: 'in', type: 'studio-input', deviceId: 'x' }, camera], ['cam']],
  ['no hidden overlay', [{ ...page, visible: false }], []],
  ['no overlay under one unit', [{ ...page, w: 0.5 }], []],
  ['no music that only the cloud plays', [{ ...page, type: 'music-player' }], []],
  ['no overlay that hung OBS', [{ ...page, id: 'bad' }, page], ['page']],
  [
    'overlays by their height, and overlays of equal height in the scene’s order',
    [
      { ...page, id: 'top', z: 5 },
      { ...page, id: 'first', z: 2 },
      { ...page, id: 'second', z: 2 },
    ],
    ['first', 'second', 'top'],
  ],
])('builds %s', (_name, sources, names) => {
  const ops = build(sources, { skipSourceIds: ['bad'] });
  expect(namesOf(ops)).toEqual(names);
  expect(ops.filter((op) => op.op === 'order').map(({ index }) => index)).toEqual(names.map((_, index) => index));
});

test.each([
  [undefined, { x: -3, y: 5, w: 1920, h: 1080 }, { x: -3, y: 5, w: 1920, h: 1080 }],
  [
    { width: 960, height: 540 },
    { x: -3, y: 5, w: '100', h: null },
    { x: -1, y: 3, w: 50, h: 0 },
  ],
  [
    { width: 1080, height: 1920 },
    { x: 0, y: 0, w: 1920, h: 1080 },
    { x: 0, y: 0, w: 1080, h: 1920 },
  ],
  [
    { width: 0, height: NaN },
    { x: -0.2, y: 0.5, w: 10, h: 10 },
    { x: 0, y: 1, w: 10, h: 10 },
  ],
])('on a canvas of %j, %j is placed at %j', (canvas, place, placed) => {
  expect(build([{ ...camera, ...place }], { canvas })[2]).toStrictEqual({
    op: 'transform',
    inputName: 'cam',
    ...placed,
  });
});

test.each([
  ['darwin', ' Cam 1 ', 'av_capture_input', { device: 'Cam 1' }],
  ['linux', ' Cam 1 ', 'dshow_input', { video_device_id: 'Cam 1' }],
  ['win32', '  ', 'ffmpeg_source', { hw_decode: false }],
])('on %s the device "%s" is an input of kind %s', (platform, deviceId, kind, settings) => {
  const [input] = inputsOf(build([{ ...camera, deviceId }], { platform, hwDecode: false }));
  expect(input).toMatchObject({ kind, settings });
});

test('gives each kind of overlay the input it needs', () => {
  const game = {
    ...page,
    type: 'obs-native',
    obsKind: 'game_capture',
    nativeSettings: { window: 'a', anti_cheat_hook: true },
  };
  const sources = [
    { ...game, id: 'hung' },
    { ...game, id: 'fine' },
    { ...game, id: 'window', obsKind: '' },
    { ...page, id: 'logo', type: 'image', url: 'C:\\logo.png' },
    { ...page, id: 'music', rerouteAudio: true, inputName: 'Vesk Music Audio' },
  ];
  const inputs = inputsOf(build(sources, { idPrefix: 's1-', degradeSourceIds: new Set(['hung', 'window']) }));
  expect(inputs.map(({ inputName, kind, settings }) => [inputName, kind, settings])).toEqual([
    ['s1-hung', 'game_capture', { window: 'a', anti_cheat_hook: false }],
    ['s1-fine', 'game_capture', { window: 'a', anti_cheat_hook: true }],
    ['s1-window', 'window_capture', { window: 'a', anti_cheat_hook: true }],
    ['s1-logo', 'image_source', { file: 'C:\\logo.png' }],
    ['Vesk Music Audio', 'browser_source', { url: page.url, width: 1920, height: 1080, reroute_audio: true }],
  ]);
  expect(game.nativeSettings.anti_cheat_hook).toBe(true);
});

test('builds any valid scene, and does not fail on a damaged scene', () => {
  for (let seed = 0; seed < 500; seed++) {
    const random = seededRandom(seed);
    const scene = randomScene(random);
    const ops = buildObsSceneOps(compileScene(scene, ''), FEED, 'S', {
      canvas: { width: random.int(0, 4000), height: 720 },
    }).ops;
    const numbers = ops.flatMap((op) => Object.values(op)).filter((value) => typeof value === 'number');
    expect(
      numbers.every((value) => Number.isInteger(value) && !Object.is(value, -0)),
      `seed ${seed}`,
    ).toBe(true);
    expect(ops.length).toBe(1 + 3 * inputsOf(ops).length);

    const spoiled = compileScene(spoilJson(scene, random) as UncheckedScene, '');
    expect(buildObsSceneOps(spoiled, FEED).ops[0]).toEqual({ op: 'ensureScene', scene: 'VeskStream-Studio' });
    riskiestOverlayId(spoiled);
  }
});

const display = { id: 'display', type: 'obs-native', obsKind: 'monitor_capture' };
const gameCapture = { id: 'game', type: 'obs-native', obsKind: 'Game_Capture' };
test.each<[UncheckedSource[], string[], string | undefined]>([
  [[page, display, gameCapture], [], 'game'],
  [[page, display, gameCapture], ['game'], 'display'],
  [[{ id: 'logo', type: 'image' }, page, { ...page, id: 'other' }], [], 'page'],
  [[camera, { id: 'in', type: 'studio-input' }], [], undefined],
])('of the sources %j without %j, the source %s is the most likely to hang OBS', (sources, skipped, id) => {
  expect(riskiestOverlayId({ sources }, new Set(skipped))).toBe(id);
});
