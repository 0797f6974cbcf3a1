import { expect, test } from 'vitest';
import { studioWish, videoText } from './wish.ts';

test.each([
  [{}, '1920x1080@30'],
  [{ width: 1280, height: 720, fps: 60 }, '1280x720@60'],
  [{ width: 1080, height: 1920 }, '1920x1080@30'],
  [{ width: 1280, height: 720, streamOrientation: 'auto' }, '1280x720@30'],
  [{ width: 720, height: 1280, streamOrientation: 'auto' }, '1080x1920@30'],
  [{ streamOrientation: 'portrait' }, '1080x1920@30'],
  [{ width: 2560, height: 1440, fps: 60, streamOrientation: 'portrait' }, '1080x1920@60'],
  [{ width: 854, height: 480, streamOrientation: 'portrait' }, '1080x1920@30'],
])('the shared settings %j ask for a picture of %s', (shared, video) => {
  expect(videoText(studioWish(shared).video)).toBe(video);
});
