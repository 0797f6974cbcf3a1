/** Makes scenes for tests. Their sources have different colours, by which the tests recognise them in the picture. */
import type { SceneRow } from '../../dev/service/scenes.ts';

const audio = { micLevel: 1, overlayLevel: 1 };
const FULL = { x: 0, y: 0, w: 1920, h: 1080 };

export const camera = (deviceId = 'Test Camera:usb-1') =>
  ({ id: 'cam', type: 'camera', deviceId, ...FULL, z: 0, visible: true }) as const;

/** Looks like a plain area. The text is a dot in the background's colour, because the service refuses an empty text. */
export const text = (id: string, bg: string, box: Partial<typeof FULL>) =>
  ({ id, type: 'text', text: '.', style: { bg, color: bg }, ...FULL, ...box, z: 1, visible: true }) as const;

export const native = (id: string, obsKind: string, box: Partial<typeof FULL> = {}, z = 1) =>
  ({ id, type: 'obs-native', obsKind, nativeSettings: {}, ...FULL, ...box, z, visible: true }) as const;

export const sceneOf = (id: SceneRow['id'], sources: readonly object[], more: object = {}): SceneRow => ({
  id,
  name: `Scene ${id}`,
  scene: { version: 1, sources, audio, ...more },
});
