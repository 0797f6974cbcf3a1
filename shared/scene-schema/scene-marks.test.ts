import { expect, test } from 'vitest';
import { isLiveManaged, sceneCanvasId, setLiveManaged } from './scene-marks.ts';

test('a live-managed mark that is set and removed leaves no trace in the stored scene', () => {
  const scene = { version: 1, sources: [] };
  const marked = setLiveManaged(scene, true);
  expect(isLiveManaged(marked)).toBe(true);
  expect(JSON.stringify(setLiveManaged(marked, false))).toBe(JSON.stringify(scene));
  expect(scene).toEqual({ version: 1, sources: [] });
  expect(isLiveManaged({ liveManaged: 'true' })).toBe(false);
  expect(setLiveManaged(undefined, true)).toEqual({ liveManaged: true });
});

test('every canvas but "portrait" counts as landscape', () => {
  const tags = ['portrait', 'Portrait', null, ''];
  expect(tags.map((canvas) => sceneCanvasId({ canvas }))).toEqual(['portrait', 'landscape', 'landscape', 'landscape']);
  expect(sceneCanvasId(undefined)).toBe('landscape');
});
