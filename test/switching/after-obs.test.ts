import { expect, test, vi } from 'vitest';
import { forOwnPublisher } from '../../desktop/platform/rtmp/index.ts';
import { eventually } from '../support/eventually.ts';
import { startMediaPlane } from '../support/media-plane.ts';
import { publishTestPicture } from '../support/test-picture.ts';

vi.spyOn(console, 'log').mockReturnValue();

test('after OBS, viewers see the card for half a minute, or a phone in another size at once', async () => {
  const { streaming, sinks, ingestUrl } = await startMediaPlane({ platforms: 1, relayStatus: { enabled: false } });
  const stream = (number: number) => sinks[0]?.streams[number];
  const isShowing = (number: number) => eventually(() => (stream(number)?.keyFrames ?? 0) > 0);
  const obs = publishTestPicture(ingestUrl);
  await isShowing(0);
  await obs.stop();
  const stoppedAt = Date.now();
  await eventually(() => stream(0)?.end !== undefined);
  expect(Date.now() - stoppedAt).toBeGreaterThan(28_000);
  expect(Date.now() - stoppedAt).toBeLessThan(40_000);

  const obsAgain = publishTestPicture(ingestUrl);
  await isShowing(1);
  const phone = publishTestPicture(forOwnPublisher(ingestUrl.replace('live/rerududi', 'irl/A')), { size: '360x480' });
  await eventually(async () => (await streaming.incompatibleSlots()).includes('A'));
  await obsAgain.stop();
  const leftAt = Date.now();
  await isShowing(2);
  expect(Date.now() - leftAt).toBeLessThan(15_000);
  await phone.stop();
});
