import { expect, test } from 'vitest';
import {
  overlayKindRoutesAudio,
  overlaySourceName,
  widgetDesignFrame,
  widgetRoutesAudio,
  widgetScaleAxis,
  widgetSourceDims,
  type FrameSize,
} from './widget-sources.ts';

const HD = { w: 1920, h: 1080 };
const TALL = { w: 1080, h: 1920 };

test.each<[unknown, FrameSize, number, number]>([
  ['emote-wall', HD, 1920, 1080],
  ['emote-wall', undefined, 1920, 1080],
  ['emote-wall', { w: 1279.5, h: 720 }, 1280, 720],
  ['emote-wall', { w: 0, h: 'tall' }, 1920, 1080],
  ['ticker', HD, 1920, 96],
  ['goal', TALL, 1080, 160],
  ['chat-box', HD, 520, 860],
  ['chat-box', { w: 400, h: 300 }, 400, 300],
  ['constructor', HD, 800, 450],
  [undefined, HD, 800, 450],
])('a new %s on %j is %i by %i', (type, frame, w, h) => {
  expect(widgetSourceDims(type, frame)).toEqual({ w, h });
});

test('the now-playing widget keeps the text size of its older, taller box', () => {
  expect(widgetSourceDims('now-playing', HD)).toEqual({ w: 520, h: 140 });
  expect(widgetDesignFrame('now-playing', HD)).toEqual({ w: 520, h: 200 });
  expect(widgetDesignFrame('now-playing', { w: 300, h: 1080 })).toEqual({ w: 300, h: 200 });
  expect(widgetDesignFrame('goal', TALL)).toEqual(widgetSourceDims('goal', TALL));
});

test('lists scale by their width alone; only alerts, speech and the song player send sound to OBS', () => {
  expect(['chat-box', 'Chat-Box', 'spin-wheel', undefined].map(widgetScaleAxis)).toEqual(['w', 'min', 'min', 'min']);
  expect(['song-player', 'now-playing', 'toString'].map(widgetRoutesAudio)).toEqual([true, false, false]);
  expect(['alert', 'tts', 'widget'].map(overlayKindRoutesAudio)).toEqual([true, true, false]);
});

test.each([
  ['alert', 5, 'goal', 'Vesk Alerts'],
  ['tts', undefined, undefined, 'Vesk TTS'],
  ['widget', 5, 'goal', 'Vesk Goal bar (5)'],
  ['widget', '05', 'chat-box', 'Vesk Chat box (5)'],
  ['widget', '', 'poll', 'Vesk Poll (x)'],
  ['widget', '5a', '__proto__', 'Vesk Widget (x)'],
  [undefined, 0, undefined, 'Vesk Widget (0)'],
])('the %s overlay %j of type %s is "%s" in OBS', (kind, id, type, name) => {
  expect(overlaySourceName(kind, id, type)).toBe(name);
});
