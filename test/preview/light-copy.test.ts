/*
 * Checks the small preview copy that the media process makes of the program. The address for pages
 * first names the program itself and changes to the copy when that is ready. The platform must
 * still get a single stream.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { eventually } from '../support/eventually.ts';
import { probe } from '../support/media.ts';
import { startMediaPlane } from '../support/media-plane.ts';
import { publishTestPicture } from '../support/test-picture.ts';

test('pages play a smaller copy of the program as soon as it is ready, but viewers never get the copy', async () => {
  vi.stubEnv('RERUDUDI_LOWRES_PREVIEW', '1');
  onTestFinished(() => void vi.unstubAllEnvs());
  const plane = await startMediaPlane({ platforms: 1 });
  const picture = publishTestPicture(plane.ingestUrl);
  onTestFinished(() => picture.stop());
  const address = (path: string) => `http://127.0.0.1:${plane.flvPort}/${path}.flv`;

  // The order matters: until the copy is ready, pages have to get the address of the full program
  // and not wait.
  await eventually(async () => expect(await plane.streaming.previewFlvUrl()).toBe(address('live/rerududi')));
  await eventually(async () => expect(await plane.streaming.previewFlvUrl()).toBe(address('preview/rerududi')));
  expect(await probe(address('preview/rerududi'))).toEqual({
    video: [{ codec: 'h264', width: 854, height: 480, fps: 24 }],
    audio: [],
  });
  // The copy must not show up as a second destination beside the one platform.
  expect((await plane.streaming.snapshot()).destinations).toHaveLength(1);
  expect(plane.sinks[0]?.streams).toHaveLength(1);
});
