/** The studio's scenes after `npm start`. They use only inputs that every OBS has. */
import type { SceneRow } from './scenes.ts';

const FULL = { x: 0, y: 0, w: 1920, h: 1080 };

const inObs = (id: string, obsKind: string, nativeSettings: object, box = FULL, z = 0) =>
  ({ id, type: 'obs-native', obsKind, nativeSettings, ...box, z, visible: true }) as const;

/** OBS stores colours as 0xAABBGGRR. */
const ground = (color: number) => inObs('ground', 'color_source_v3', { color, width: 1920, height: 1080 });

const title = (text: string) =>
  inObs(
    'title',
    'text_ft2_source_v2',
    { text, font: { face: 'DejaVu Sans', style: 'Bold', size: 160, flags: 1 } },
    { x: 360, y: 440, w: 1200, h: 200 },
    1,
  );

const sceneOf = (id: number, name: string, sources: readonly object[]): SceneRow => ({
  id,
  name,
  scene: { version: 1, sources, audio: { micLevel: 1, overlayLevel: 1 } },
});

export const demoScenes = [
  sceneOf(1, 'Hello', [ground(0xffff6c7c), title('Hello from the studio')]),
  sceneOf(2, 'Break', [ground(0xff17110f), title('Back in a minute')]),
];
