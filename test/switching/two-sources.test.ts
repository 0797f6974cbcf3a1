import { expect, test, vi } from 'vitest';
import type { ReceivedStream } from '../../dev/sinks/received-stream.ts';
import { forOwnPublisher, RtmpPushClient } from '../../desktop/platform/rtmp/index.ts';
import { eventually } from '../support/eventually.ts';
import { decode, probe } from '../support/media.ts';
import { startMediaPlane, type MediaPlane } from '../support/media-plane.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';
import { publishTestPicture } from '../support/test-picture.ts';

vi.spyOn(console, 'log').mockReturnValue();

/** The frames of OBS are numbered from here, and the phone's frames from 0. */
const FIRST_OF_B = 32_768;

async function startSwitching({ isRelayOn = false } = {}) {
  const relayStatus = { enabled: isRelayOn };
  const plane = await startMediaPlane({ platforms: 1, recordTo: temporaryFolder(), relayStatus });
  const streams = () => plane.sinks[0]?.streams ?? [];
  return {
    plane,
    address: (role: string) => forOwnPublisher(plane.ingestUrl.replace('live/rerududi', `irl/${role}`)),
    streams,
    isShowing: (stream: number) => eventually(() => (streams()[stream]?.keyFrames ?? 0) > 2),
  };
}

const onAir = async (plane: MediaPlane, slot: string | null): Promise<number> => {
  await eventually(async () => (await plane.streaming.activeSlot()) === slot);
  return Date.now();
};

test('viewers keep a single stream while the app switches to the other source, back and away again', async () => {
  const { plane, address } = await startSwitching();
  const phone = publishTestPicture(address('A'));
  plane.streaming.setBroadcastIntent(true);
  await onAir(plane, 'A');
  const obs = publishTestPicture(address('B'), { firstFrame: FIRST_OF_B });
  const stream: ReceivedStream = await eventually(() => plane.sinks[0]?.streams[0] ?? false);

  const dropped = Date.now();
  phone.process.kill('SIGKILL');
  const failedOver = (await onAir(plane, 'B')) - dropped;
  const phoneAgain = publishTestPicture(address('A'), { firstFrame: 16_384 });
  await eventually(async () => (await plane.streaming.liveSlots()).length === 2);
  const returned = Date.now();
  const cameBack = (await onAir(plane, 'A')) - returned;
  phoneAgain.process.kill('SIGKILL');
  await onAir(plane, 'B');
  await new Promise((resolve) => setTimeout(resolve, 1500));
  plane.streaming.stopFanOutOnly();
  await eventually(() => stream.end !== undefined);
  await obs.stop();

  // The app leaves a source 3 s after its last picture, and returns 8 s after the picture is back, at a key frame.
  expect(failedOver).toBeGreaterThan(2500);
  expect(failedOver).toBeLessThan(4500);
  expect(cameBack).toBeGreaterThan(8000);
  expect(cameBack).toBeLessThan(10_500);
  expect(plane.sinks[0]?.streams).toHaveLength(1);
  const { frames, errors } = await decode(stream.file ?? '');
  expect(errors).toEqual([]);
  expect(new Set(frames).size).toBe(frames.length);
  const sources = frames.map((frame) => (frame >= FIRST_OF_B ? 'B' : 'A'));
  expect(sources.filter((source, index) => source !== sources[index - 1])).toEqual(['A', 'B', 'A', 'B']);
});

test.each([
  ['in another size', { size: '360x480' }, { width: 360, height: 480 }, { codec: 'aac' }],
  ['with sound of another codec', { sound: 'mp3' }, { width: 320, height: 180 }, { codec: 'mp3' }],
] as const)(
  'when OBS comes back %s, a new stream begins, which every platform can play',
  async (_how, changed, picture, sound) => {
    const { plane, streams, isShowing } = await startSwitching();
    const before = publishTestPicture(plane.ingestUrl);
    await isShowing(0);
    await before.stop();
    const after = publishTestPicture(plane.ingestUrl, changed);
    await isShowing(1);
    plane.streaming.stopFanOutOnly();
    await eventually(() => streams().every(({ end }) => end !== undefined));
    await after.stop();

    const [first = '', second = '', ...others] = streams().map(({ file }) => file ?? '');
    expect(others).toEqual([]);
    expect(await probe(first)).toMatchObject({ video: [{ width: 320, height: 180 }], audio: [{ codec: 'aac' }] });
    expect(await probe(second)).toMatchObject({ video: [picture], audio: [sound] });
    expect((await decode(second)).errors).toEqual([]);
  },
);

test("a streamer who comes home is back on air soon after the phone's end, though OBS sends another size", async () => {
  const { plane, address, isShowing } = await startSwitching();
  const phone = publishTestPicture(address('A'), { size: '360x480' });
  plane.streaming.setBroadcastIntent(true);
  await isShowing(0);
  const obs = publishTestPicture(plane.ingestUrl);
  await eventually(async () => (await plane.streaming.liveSlots()).includes('B'));
  await phone.stop();
  await isShowing(1);
  await obs.stop();
});

test('when a stream without sound is followed by a stream with sound, every platform gets the sound', async () => {
  const { plane, streams, isShowing } = await startSwitching();
  const silent = publishTestPicture(plane.ingestUrl, { sound: 'none' });
  await isShowing(0);
  await silent.stop();
  const obs = publishTestPicture(plane.ingestUrl);
  await isShowing(1);
  plane.streaming.stopFanOutOnly();
  await eventually(() => streams().every(({ end }) => end !== undefined));
  await obs.stop();
  const sounds = await Promise.all(streams().map(async ({ file = '' }) => (await probe(file)).audio));
  expect(sounds).toMatchObject([[], [{ codec: 'aac' }]]);
});

test.each([
  ['whose picture is merged on this PC', false],
  ['whose picture goes out unchanged', true],
])("the app tells the streamer why an OBS that sends HEVC, %s, isn't on air", async (_, isRelayOn) => {
  const { plane } = await startSwitching({ isRelayOn });
  const heldBecause = async () => (await plane.streaming.snapshot()).lastError;
  const obs = new RtmpPushClient(plane.ingestUrl);
  obs.startPush();
  obs.pushVideo(Buffer.from('\x90hvc1 header', 'latin1'), 0);
  obs.pushVideo(Buffer.from('\x91hvc1 a picture', 'latin1'), 0);
  await eventually(async () => expect(await heldBecause()).toContain('choose an H.264 encoder'));
  plane.streaming.stopFanOutOnly();
  await eventually(async () => expect(await heldBecause()).toBeNull());
  plane.streaming.setBroadcastIntent(true);
  await eventually(async () => expect(await heldBecause()).toContain('choose an H.264 encoder'));
  obs.stop();
  await eventually(async () => expect(await heldBecause()).toBeNull());
});
