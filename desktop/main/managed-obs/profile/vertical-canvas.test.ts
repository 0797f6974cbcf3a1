import { expect, test } from 'vitest';
import { patchVerticalCanvasConfig } from './vertical-canvas.ts';

test("only the app's own fields change in the plugin's settings", () => {
  const saved = {
    hotkeys: [1],
    canvas: [{ width: 720, transition: 'Cut', current_scene: 'Game' }, { width: 5 }],
    z: 1,
  };
  const patched = patchVerticalCanvasConfig(saved, { width: 1080, currentScene: '', streamAudioTrack: 0 });
  expect(JSON.stringify(patched)).toBe(
    '{"hotkeys":[1],"canvas":[{"width":1080,"transition":"Cut","current_scene":"Game","stream_audio_track":0},{"width":5}],"z":1}',
  );
  expect(saved.canvas[0]?.width).toBe(720);
});

test.each([undefined, 'text', { canvas: [] }, { canvas: [null] }])('the settings %j get a new canvas', (saved) => {
  const { canvas } = patchVerticalCanvasConfig(saved, { currentScene: 'Vertical' });
  expect(canvas).toMatchObject([{ width: 1080, height: 1920, current_scene: 'Vertical', transition: 'Fade' }]);
});
