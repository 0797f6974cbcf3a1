import { expect, test } from 'vitest';
import { defaultLandscapeScene, defaultVerticalScene } from '../scene-build/portrait-scenes.ts';
import {
  multicanvasEnabledFor,
  planSecondInstance,
  portraitPublishUrl,
  shouldArmPortrait,
} from './multicanvas-plan.ts';

const ON = { VESK_VERTICAL_FEATURE: 'Yes', RERUDUDI_MULTICANVAS: '1' };

test.each([
  [{}, true, false],
  [ON, undefined, true],
  [{ VESK_VERTICAL_FEATURE: '1', RERUDUDI_MULTICANVAS: 'true' }, 'true', false],
  [{ VESK_VERTICAL_FEATURE: '1' }, true, true],
])('with %j and the setting %j the second canvas is on: %s', (env, multiCanvas, expected) => {
  expect(multicanvasEnabledFor({ env, settings: { multiCanvas } })).toBe(expected);
});

test('the portrait studio runs only while somebody gets its picture', () => {
  const needs = { enabled: true, hasPortraitScene: true };
  expect(shouldArmPortrait({ broadcastIntent: true }).reason).toBe('multicanvas-off');
  expect(shouldArmPortrait({ enabled: true, broadcastIntent: true }).reason).toBe('no-portrait-scene');
  expect(shouldArmPortrait(needs)).toEqual({ arm: false, reason: 'warm-idle-defer' });
  expect(shouldArmPortrait({ ...needs, portraitPreviewActive: true })).toEqual({
    arm: true,
    reason: 'preview-portrait',
  });
});

test('plans a second OBS for the portrait scenes, beside the first', () => {
  const request = {
    scenes: [defaultLandscapeScene(), defaultVerticalScene()],
    landscapePublishUrl: 'rtmp://127.0.0.1:1935/irl/A?x=1',
    landscapeBaseDir: '/apps/obs',
    video: { fps: 59.94 },
    env: ON,
  };
  expect(planSecondInstance(request)).toEqual({
    canvasId: 'portrait',
    wsPort: 4456,
    instanceDir: '/apps/obs-obs-portrait',
    video: { width: 1080, height: 1920, fps: 60 },
    scenes: [defaultVerticalScene()],
    publishUrl: 'rtmp://127.0.0.1:1935/portrait/A?x=1',
  });
  expect(planSecondInstance({ ...request, scenes: [defaultLandscapeScene()] })).toBeNull();
  expect(planSecondInstance({ ...request, env: {} })).toBeNull();
});

test.each(['rtmp://127.0.0.1:1935/A', 'http://127.0.0.1/irl/A', ''])('the studio address "%s" is refused', (url) => {
  expect(() => portraitPublishUrl(url)).toThrow('portraitPublishUrl');
});
