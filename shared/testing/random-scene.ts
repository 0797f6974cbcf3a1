/**
 * Creates random valid scenes with names and values that often cause errors, such as "__proto__", names of digits only,
 * halves of emoji, equal ids, and sources outside the picture.
 */
import {
  SCENE_CANVAS_IDS,
  SOURCE_TYPES,
  type Scene,
  type SceneCanvas,
  type SceneSource,
  type TextStyle,
} from '../scene-schema/scene.ts';
import type { Random } from './random.ts';

const NAMES = [
  'title',
  'ov_Ticker',
  'Alerts Box!',
  '__proto__',
  'constructor',
  'toString',
  '2024',
  's1-title',
  'camera',
  '---',
  'Überschrift 🎬',
  '\ud800',
  ' ',
] as const;
const TEXTS = ['Starting soon', 'a+b & c=d #1 100%', '100%25', 'été\n日本', '<b>"live"</b>', 'half \udc00'] as const;
const COLORS = ['#f7f3ef', 'transparent', 'rgba(0, 0, 0, .5)'] as const;

export function randomScene(random: Random): Scene {
  const canvases = random.chance(0.3) ? random.list(0, 3, (index) => randomCanvas(random, index)) : undefined;
  return {
    version: 1,
    sources: random.list(1, 12, () => randomSource(random, canvases ?? [])),
    audio: { micLevel: random.int(0, 2), overlayLevel: random.int(0, 100) / 100 },
    ...(random.chance(0.3) && { canvas: random.pick(SCENE_CANVAS_IDS) }),
    ...(random.chance(0.1) && { liveManaged: true as const }),
    ...(canvases && { canvases }),
  };
}

function randomCanvas(random: Random, index: number): SceneCanvas {
  return {
    id: `${random.pick(NAMES)}${index}`,
    w: random.int(0, 4000),
    h: random.int(0, 4000),
    orientation: random.pick(SCENE_CANVAS_IDS),
  };
}

function randomSource(random: Random, canvases: readonly SceneCanvas[]): SceneSource {
  const canvas = canvases[random.int(0, 5)];
  const base = {
    id: random.pick(NAMES),
    x: randomCoordinate(random, -500, 2500),
    y: randomCoordinate(random, -500, 1500),
    w: randomCoordinate(random, 0, 2200),
    h: randomCoordinate(random, 0, 1300),
    z: random.int(-3, 10),
    visible: random.chance(0.85),
    ...(random.chance(0.4) && { obsName: random.pick(NAMES) }),
    ...(random.chance(0.15) && { rerouteAudio: true as const }),
    ...(canvas && { canvasId: canvas.id }),
  };
  const widgetId = random.chance(0.5) && { widgetId: random.int(1, 9999) };
  const type = random.pick(SOURCE_TYPES);
  switch (type) {
    case 'camera':
      return { ...base, type, ...(random.chance(0.4) && { deviceId: random.pick(['Cam: 1', '  Cam Link 4K ']) }) };
    case 'studio-input':
      return { ...base, type };
    case 'browser':
      return { ...base, type, url: random.pick(['https://a.example/?q=1#top', 'HTTPS://b.example']) };
    case 'image':
      return { ...base, type, url: random.pick(['https://cdn.example/a b.png?v=1&w=2', 'C:\\Users\\Zoë\\logo.png']) };
    case 'text':
      return { ...base, type, text: random.pick(TEXTS), style: randomStyle(random) };
    case 'obs-native':
      return { ...base, type, ...randomCapture(random) };
    case 'alert':
    case 'widget':
    case 'tts':
    case 'music-player':
      return { ...base, type, overlayToken: random.pick(['tok_1', 'a+b c/d=', 'half \ud800']), ...widgetId };
  }
}

function randomCoordinate(random: Random, low: number, high: number): number {
  return random.chance(0.8) ? random.int(low, high) : random.int(low * 100, high * 100) / 100;
}

function randomStyle(random: Random): TextStyle {
  return {
    ...(random.chance(0.7) && { font: random.pick(['Chakra Petch', '', 'Comic Sans "MS"']) }),
    ...(random.chance(0.7) && { size: random.int(0, 400) / 4 }),
    ...(random.chance(0.7) && { color: random.pick(COLORS) }),
    ...(random.chance(0.5) && { bold: random.chance(0.5) }),
    ...(random.chance(0.5) && { align: random.pick(['left', 'center', 'right']) }),
    ...(random.chance(0.5) && { bg: random.pick(COLORS) }),
    ...(random.chance(0.3) && {
      stroke: {
        ...(random.chance(0.8) && { color: random.pick(COLORS) }),
        ...(random.chance(0.8) && { width: random.int(0, 8) }),
      },
    }),
  };
}

function randomCapture(random: Random) {
  return {
    ...(random.chance(0.8) && { obsKind: random.pick(['game_capture', 'window_capture', 'monitor_capture', '']) }),
    ...(random.chance(0.7) && {
      nativeSettings: random.pick([null, {}, { window: 'cut in half \ud83d', handle: 2 ** 63 }]),
    }),
  };
}
