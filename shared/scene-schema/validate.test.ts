import { expect, test } from 'vitest';
import { randomScene } from '../testing/random-scene.ts';
import { seededRandom } from '../testing/random.ts';
import { spoilJson } from '../testing/random-json.ts';
import { validateScene } from './validate.ts';

const place = { x: 0, y: 0, w: 100, h: 50, z: 1, visible: true };
const camera = { id: 'cam', type: 'camera', ...place };
const canvas = { id: 'tall', w: 1080, h: 1920, orientation: 'portrait' };
const scene = { version: 1, sources: [camera], audio: { micLevel: 1, overlayLevel: 1 } };

const withSource = (change: object) => ({
  ...scene,
  sources: [{ id: 'a', type: 'browser', url: 'https://x.example', ...place, ...change }],
});

test.each([
  ['a camera alone', scene],
  ['every key that may be absent', { ...scene, canvas: 'portrait', liveManaged: true, canvases: [canvas], obsRaw: 1 }],
  ['an id that two sources share', { ...scene, sources: [camera, camera] }],
  ['a source for a declared canvas', { ...withSource({ canvasId: 'tall' }), canvases: [canvas] }],
  ['a scheme in capitals', withSource({ url: 'HTTPS://x.example' })],
  ['an image from a file', withSource({ type: 'image', url: 'C:\\logo.png' })],
  ['captures without settings', withSource({ type: 'obs-native', nativeSettings: null })],
  ['a widget id on a type that has none', withSource({ widgetId: 'seven' })],
  ['text with an empty style', withSource({ type: 'text', text: 'Hi', style: {} })],
])('accepts %s', (_name, document) => {
  expect(validateScene(document)).toEqual({ ok: true });
});

const CANVAS_MESSAGE = 'scene.canvas must be one of: landscape, portrait';
const LIVE_MESSAGE = 'scene.liveManaged, if present, must be the boolean true';
const REROUTE_MESSAGE = 'source a rerouteAudio, if present, must be the boolean true';

test.each<[string, unknown]>([
  ['scene must be an object', null],
  ['scene must be an object', 'scene'],
  ['unsupported scene version', []],
  ['unsupported scene version', { ...scene, version: '1' }],
  [CANVAS_MESSAGE, { ...scene, canvas: null }],
  [CANVAS_MESSAGE, { ...scene, canvas: 'square' }],
  [LIVE_MESSAGE, { ...scene, liveManaged: false }],
  ['scene.sources must be a non-empty array', { ...scene, sources: [], canvases: 'wrong too' }],
  ['scene.canvases must be an array', { ...scene, canvases: null }],
  ['each canvas needs a string id', { ...scene, canvases: [null] }],
  ['canvas tall h must be a number', { ...scene, canvases: [{ ...canvas, h: '1920' }] }],
  [
    "canvas tall orientation must be 'landscape' or 'portrait'",
    { ...scene, canvases: [{ ...canvas, orientation: '' }] },
  ],
  ['duplicate canvas id: tall', { ...scene, canvases: [canvas, canvas] }],
  ['each source needs a string id', { ...scene, sources: [camera, null] }],
  ['each source needs a string id', withSource({ id: '' })],
  ['source a obsName must be a string', withSource({ obsName: null })],
  ['source a deviceId must be a non-empty string', withSource({ deviceId: ' ', type: 'unknown' })],
  ['source a deviceId too long', withSource({ deviceId: ` ${'d'.repeat(510)}  ` })],
  ['source a canvasId must be a string', withSource({ canvasId: 3 })],
  ['source a canvasId references unknown canvas: tall', withSource({ canvasId: 'tall' })],
  ['bad source type: undefined', withSource({ type: undefined })],
  ['bad source type: [object]', withSource({ type: { toString: 1 } })],
  [
    'source a studio-input must not have a deviceId (use a camera for a local device)',
    withSource({ type: 'studio-input', deviceId: 'cam' }),
  ],
  ['source a obsKind must be a string', withSource({ type: 'obs-native', obsKind: null })],
  ['source a nativeSettings must be an object', withSource({ type: 'obs-native', nativeSettings: [] })],
  [REROUTE_MESSAGE, withSource({ rerouteAudio: false })],
  ['source a y must be a number', withSource({ y: Infinity, z: null })],
  ['source a visible must be boolean', withSource({ visible: 1 })],
  ['source a needs a url', withSource({ url: '' })],
  ['browser source a url must be https', withSource({ url: 'http://x.example' })],
  ['text source a needs non-empty text', withSource({ type: 'text', text: '\n ', style: {} })],
  ['text source a needs a style object', withSource({ type: 'text', text: 'Hi', style: [] })],
  ['tts source a needs a non-empty overlayToken', withSource({ type: 'tts', overlayToken: '  ' })],
  ['source a overlayToken too long', withSource({ type: 'music-player', overlayToken: 't'.repeat(513) })],
  ['source a widgetId must be a number', withSource({ type: 'alert', overlayToken: 't', widgetId: '5' })],
  ['scene.audio needs numeric micLevel + overlayLevel', { ...scene, audio: { micLevel: 1 } }],
])('answers "%s"', (error, document) => {
  expect(validateScene(document)).toEqual({ ok: false, error });
});

test('random scenes are accepted, and damaged scenes get an answer', () => {
  let refused = 0;
  for (let seed = 0; seed < 1000; seed++) {
    const random = seededRandom(seed);
    const good = randomScene(random);
    expect(validateScene(good), `seed ${seed}`).toEqual({ ok: true });
    const verdict = validateScene(spoilJson(good, random));
    if (!verdict.ok) refused++;
    expect(verdict.ok || verdict.error, `seed ${seed}`).toBeTruthy();
  }
  expect(refused).toBeGreaterThan(500);
});
