import { expect, test, vi } from 'vitest';
import { forOwnPublisher } from '../../desktop/platform/rtmp/index.ts';
import { eventually } from '../support/eventually.ts';
import { startMediaPlane, type MediaPlane, type MediaPlaneOptions } from '../support/media-plane.ts';
import { probe } from '../support/media.ts';
import { publishTestPicture } from '../support/test-picture.ts';

vi.spyOn(console, 'log').mockReturnValue();

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

async function startStudio(
  options: MediaPlaneOptions = {},
): Promise<{ plane: MediaPlane; at: (path: string) => string }> {
  const plane = await startMediaPlane({ platforms: 1, ...options });
  plane.streaming.setStudioActive(true);
  return { plane, at: (path) => forOwnPublisher(plane.ingestUrl.replace('live/rerududi', path)) };
}

const sourceIs = (plane: MediaPlane, slot: string | null) =>
  eventually(async () => (await plane.streaming.activeSlot()) === slot);

test("viewers get the hidden OBS's picture only after Go Live, but then within 4 s, also after a Stop", async () => {
  const { plane, at } = await startStudio();
  const composite = publishTestPicture(at('irl/A'), { fps: 60, keyframeSec: 2 });
  await sourceIs(plane, 'A');
  await pause(5000);
  expect(plane.sinks[0]?.streams).toHaveLength(0);

  for (const broadcasts of [1, 2]) {
    plane.streaming.setBroadcastIntent(true);
    await eventually(() => plane.sinks[0]?.streams.length === broadcasts && plane.sinks[0].streams.at(-1)?.keyFrames, {
      timeoutMs: 4000,
    });
    plane.streaming.stopFanOutOnly();
    await eventually(() => plane.sinks[0]?.streams.at(-1)?.end !== undefined);
  }
  await composite.stop();
});

test('when all sources are lost, viewers see the card until a source is back or the time is over', async () => {
  const { plane, at } = await startStudio();
  plane.streaming.setReconnectCardConfig(true, 60);
  const composite = publishTestPicture(at('irl/A'), { size: '640x480' });
  plane.streaming.setBroadcastIntent(true);
  const stream = await eventually(() => (plane.sinks[0]?.streams[0]?.keyFrames ? plane.sinks[0].streams[0] : false));
  await composite.stop();
  await sourceIs(plane, null);
  expect((await probe(at('mixed/1'))).video).toMatchObject([{ width: 640, height: 480 }]);

  const back = publishTestPicture(at('irl/A'), { size: '640x480' });
  await sourceIs(plane, 'A');
  await pause(3000);
  expect(stream.end).toBeUndefined();

  plane.streaming.setReconnectCardConfig(true, 1);
  await back.stop();
  await eventually(() => plane.said().includes('grace expired'));
  await eventually(() => stream.end !== undefined);
  expect(plane.said().match(/studio broadcast ending \(\w+\)/g)).toEqual(['studio broadcast ending (grace_expired)']);
});

test('without the card the broadcast ends at once when its only source is lost, and the app reports the end once', async () => {
  const { plane, at } = await startStudio();
  plane.streaming.setReconnectCardConfig(false);
  const composite = publishTestPicture(at('irl/A'));
  await sourceIs(plane, 'A');
  await composite.stop();
  await eventually(async () => (await plane.streaming.lockedCanvas()) === null);
  expect(plane.said().match(/studio broadcast ending \(\w+\)/g)).toEqual(['studio broadcast ending (card_disabled)']);
});

test('the hidden OBS counts as a live source, but once a phone has connected only as long as the phone stays', async () => {
  const { plane, at } = await startStudio();
  const composite = publishTestPicture(at('irl/A'));
  await sourceIs(plane, 'A');
  const obs = publishTestPicture(at('live/rerududi'));
  await eventually(async () => (await plane.streaming.liveSlots()).includes('B'));
  const phone = publishTestPicture(at('irl/Ahealth'));
  await eventually(() => phone.frame() > 30);
  const dropped = Date.now();
  phone.process.kill('SIGKILL');
  await sourceIs(plane, 'B');
  expect(Date.now() - dropped).toBeLessThan(4500);
  await Promise.all([composite.stop(), obs.stop()]);
});

test('after the media process has hung, only a phone that has really left counts as lost', async () => {
  const { plane, at } = await startStudio();
  const hang = async () => {
    const pid = plane.child().pid() ?? 0;
    process.kill(pid, 'SIGSTOP');
    await pause(4000);
    process.kill(pid, 'SIGCONT');
  };
  const switches = () => plane.said().match(/"reason":"irl-switch"/g)?.length;
  publishTestPicture(at('irl/A'));
  await sourceIs(plane, 'A');
  publishTestPicture(at('live/rerududi'));
  await eventually(async () => (await plane.streaming.liveSlots()).includes('B'));
  await hang();
  await pause(3000);
  const phone = publishTestPicture(at('irl/Ahealth'));
  await eventually(() => phone.frame() > 30);
  await hang();
  await pause(3000);
  expect(await plane.streaming.activeSlot()).toBe('A');
  expect(switches()).toBe(1);

  setTimeout(() => phone.process.kill('SIGKILL'), 1000);
  await hang();
  const resumed = Date.now();
  await sourceIs(plane, 'B');
  expect(Date.now() - resumed).toBeGreaterThan(1000);
  expect(Date.now() - resumed).toBeLessThan(4500);
});
