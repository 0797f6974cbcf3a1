/*
 * Broadcasts a picture with numbered frames through the app's media process and checks what
 * arrives at the other end. Each test publishes, sets a delay, waits until the received stream has
 * ended and only then decodes its recording. The decoded frame numbers are the evidence:
 * `stretches` turns them into runs, and `lost` counts what is missing between two runs.
 * `latenessAt` combines them with arrival times, so the first test can compare the delay that
 * viewers got with the delay that the app reported.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import type { ReceivedStream } from '../../dev/sinks/received-stream.ts';
import { eventually } from '../support/eventually.ts';
import { decode } from '../support/media.ts';
import { publishTestPicture, type TestPicture } from '../support/test-picture.ts';
import { startDelayedPlane, type DelayedPlane, type Way } from './delayed-plane.ts';

vi.spyOn(console, 'log').mockReturnValue();

const CONFIRMED = { jumpCutConfirmed: true };
/**
 * Turns frame numbers into seconds in the checks below, so the picture has to be published at this
 * same rate.
 */
const FPS = 30;
const PICTURE = { fps: FPS, refs: 4 };

/** Splits the frames' numbers into runs. A run ends where frames are missing or viewers saw the card. */
function stretches(frames: readonly number[]): number[][] {
  // For example, [0, 0, 5, 6, 9] becomes [[5, 6], [9]]. A repeated frame also starts a new run, so
  // a test that allows no further runs rules out repetitions too.
  const found: number[][] = [];
  frames.forEach((frame, at) => {
    if (frame === 0) return; // Frames of the card have the number 0.
    if (frames[at - 1] === frame - 1) found.at(-1)?.push(frame);
    else found.push([frame]);
  });
  return found;
}

/**
 * If one run ends with frame 100 and the next starts with 103, 103 - 100 - 1 = 2 frames are lost.
 * The result is negative if frames come again, and a run that doesn't exist counts as frame 0.
 */
const lost = (before: number[] = [], after: number[] = []) => (after[0] ?? 0) - (before.at(-1) ?? 0) - 1;

/** Leaves out answers around a change, because viewers may get the old or the new delay then. */
function watchDelay({ streaming }: DelayedPlane) {
  const told: { at: number; sec: number }[] = [];
  const timer = setInterval(() => {
    void streaming.delayState().then(({ phase, activeSec }) => {
      if (phase === 'live' || phase === 'off') told.push({ at: Date.now(), sec: activeSec });
    });
  }, 500);
  // An answer counts only if both neighbours name the same seconds. Of 0, 0, 20, 20, 20 only the
  // middle 20 remains, because the first and last answers lack a neighbour.
  const settled = () => told.filter(({ sec }, at) => told[at - 1]?.sec === sec && told[at + 1]?.sec === sec);
  return { settled, stop: () => clearInterval(timer) };
}

/** By how many seconds the app had delayed the frame that reached viewers at `time`. Undefined if they saw the card. */
function latenessAt(time: number, frames: readonly number[], { pictureTimes }: ReceivedStream): number | undefined {
  // Calculates when frame 0 would have arrived if it had been as late as this one. At 30 fps,
  // frame 90 arriving at 13,000 ms gives 10,000 ms. Both lists must have one entry per received
  // picture, in the same order.
  const dueAt = (at: number) => (pictureTimes[at] ?? 0) - ((frames[at] ?? 0) * 1000) / FPS;
  // The baseline comes from the first 30 pictures, so these must have been sent before any delay.
  // The minimum keeps a picture that was held up on its way from raising it.
  const undelayed = Math.min(...frames.slice(0, FPS).map((_, at) => dueAt(at)));
  const at = pictureTimes.findIndex((arrivedAt) => arrivedAt >= time);
  return at < 0 || frames[at] === 0 ? undefined : (dueAt(at) - undelayed) / 1000;
}

test('viewers see the program with the chosen delay when it changes from 0 to 20, 40, 10 and back to 0 seconds', async () => {
  const changeDelay = async (way: Way) => {
    const plane = await startDelayedPlane(way);
    const { streaming, streams, untilDelayIs } = plane;
    const obs = publishTestPicture(plane.ingestUrl, PICTURE);
    // Some picture has to get through undelayed first: `latenessAt` needs it as its baseline, and
    // `stretches` should find it as the first run.
    await eventually(() => (streams()[0]?.keyFrames ?? 0) > 2);
    const watch = watchDelay(plane);
    for (const sec of [20, 40, 10, 0]) {
      expect(await streaming.setDelay(sec, CONFIRMED)).toEqual({
        ok: true,
        targetSec: sec,
        clamped: false,
        reason: '',
      });
      await untilDelayIs(sec);
      // At two polls a second, this yields about six answers per delay, of which `settled` drops
      // the outer ones. A much shorter pause would leave too few for the count below.
      await sleep(3000);
    }
    watch.stop();
    streaming.stopFanOutOnly();
    await eventually(() => streams()[0]?.end !== undefined);
    await obs.stop();

    const [stream, ...others] = streams();
    expect([stream?.end?.how, others]).toEqual(['unpublished', []]);
    const { frames, errors } = await decode(stream?.file ?? '');
    expect(errors).toEqual([]);
    // `latenessAt` looks up frame numbers and arrival times by the same index, so a difference in
    // length would make its results meaningless.
    expect(frames).toHaveLength(stream?.pictureTimes.length ?? 0);
    const [live, at20, at40, at10, at0, ...more] = stretches(frames);
    expect(more).toEqual([]);
    expect(lost(live, at20)).toBeLessThanOrEqual(FPS);
    expect(lost(at20, at40)).toBe(0);
    // Going from 40 to 10 seconds skips about 30 seconds, or 900 frames, and at least 841 are
    // required. A longer delay only inserts the card, so no frame may be missing between 20 and
    // 40.
    expect(lost(at40, at10)).toBeGreaterThan(28 * FPS);
    expect(lost(at10, at0)).toBeGreaterThan(8 * FPS);

    const errorsSec = watch.settled().flatMap(({ at, sec }) => {
      const seen = stream && latenessAt(at, frames, stream);
      return seen === undefined ? [] : [Math.abs(seen - sec)];
    });
    // Without this check, an empty list would pass the next one, because `Math.max()` without
    // arguments is -Infinity.
    expect(errorsSec.length).toBeGreaterThan(12);
    // The delay may differ by the time between two key frames, and the app rounds it to whole seconds.
    expect(Math.max(...errorsSec)).toBeLessThan(1.5);
  };
  await Promise.all([changeDelay('platforms'), changeDelay('relay')]);
});

test('with a delay, viewers see everything between Go Live and Stop, and nothing else', async () => {
  const broadcastTwice = async (way: Way) => {
    const plane = await startDelayedPlane(way);
    const { streaming, streams, untilDelayIs } = plane;
    const obs: TestPicture = publishTestPicture(plane.ingestUrl, PICTURE);
    if (way === 'studio') streaming.setBroadcastIntent(true);
    await eventually(() => (streams()[0]?.keyFrames ?? 0) > 1);
    await streaming.setDelay(3);
    await untilDelayIs(3);
    streaming.stopFanOutOnly();
    await eventually(() => streams()[0]?.end !== undefined);
    // The picture runs on between the two broadcasts, so there are frames that viewers must not
    // see in the second one.
    await sleep(2000);

    const frameAtGoLive = obs.frame();
    streaming.setBroadcastIntent(true);
    await eventually(() => (streams()[1]?.keyFrames ?? 0) > 0);
    await untilDelayIs(3);
    await sleep(1000);
    const frameAtStop = obs.frame();
    streaming.stopFanOutOnly();
    // Once draining has begun, the current frame is an upper bound for what may still be shown.
    // OBS stops only afterwards, so the end of the program comes from Stop and not from a missing
    // picture.
    await eventually(() => streaming.shadow.delayDraining);
    const frameAfterStop = obs.frame();
    await obs.stop();
    await eventually(() => streams()[1]?.end !== undefined);

    expect(streams().map(({ end }) => end?.how)).toEqual(['unpublished', 'unpublished']);
    const { frames, errors } = await decode(streams()[1]?.file ?? '');
    // The second broadcast must open with the card, as nothing has been held back for it yet.
    expect([frames[0], errors]).toEqual([0, []]);
    const [program = [], ...others] = stretches(frames);
    expect(others).toEqual([]);
    expect(program[0]).toBeGreaterThanOrEqual(frameAtGoLive);
    expect(program.at(-1)).toBeGreaterThan(frameAtStop - FPS / 2);
    expect(program.at(-1)).toBeLessThan(frameAfterStop + FPS / 2);
  };
  await Promise.all([broadcastTwice('platforms'), broadcastTwice('relay'), broadcastTwice('studio')]);
});

test('when OBS stops while the delay still fills up, viewers see all of its picture', async () => {
  const endEarly = async (way: Way) => {
    const { streaming, streams, ingestUrl } = await startDelayedPlane(way);
    streaming.setReconnectCardConfig(false);
    const obs = publishTestPicture(ingestUrl, PICTURE);
    await eventually(() => (streams()[0]?.keyFrames ?? 0) > 1);
    // The delay never gets this long: OBS stops once 4 seconds are held back, and these must still
    // reach viewers before the stream ends.
    await streaming.setDelay(60);
    await eventually(async () => (await streaming.delayState()).activeSec >= 4);
    await obs.stop();
    await eventually(() => streams()[0]?.end !== undefined);

    expect(streams()[0]?.end?.how).toBe('unpublished');
    const { frames, errors } = await decode(streams()[0]?.file ?? '');
    const [live, held, ...others] = stretches(frames);
    expect([errors, others]).toEqual([[], []]);
    expect(lost(live, held)).toBeLessThanOrEqual(FPS);
    // ffmpeg may have counted a frame that it didn't send any more.
    expect(lost(held, [obs.frame()])).toBeLessThan(FPS / 10);
  };
  await Promise.all([endEarly('platforms'), endEarly('relay')]);
});

test('viewers notice nothing when OBS is away for less time than the delay lasts', async () => {
  const { streaming, streams, untilDelayIs, ingestUrl } = await startDelayedPlane('relay');
  const first = publishTestPicture(ingestUrl, PICTURE);
  await eventually(() => (streams()[0]?.keyFrames ?? 0) > 1);
  await streaming.setDelay(8);
  await untilDelayIs(8);
  await first.stop();
  await sleep(2000);
  // The high first number tells the second picture from the first, which is still far below 10,000
  // by then.
  const second = publishTestPicture(ingestUrl, { ...PICTURE, firstFrame: 10_000 });
  await sleep(10_000);
  await second.stop();
  await eventually(() => streams()[0]?.end !== undefined);

  expect(streams()).toHaveLength(1);
  const { frames, errors } = await decode(streams()[0]?.file ?? '');
  expect(errors).toEqual([]);
  const [, before = [], after = [], ...others] = stretches(frames);
  expect(others).toEqual([]);
  expect(after[0]).toBe(10_000);
  // The two frames must be direct neighbours in the recording, so not even a single frame of the
  // card may lie between them.
  expect(frames.indexOf(10_000) - frames.indexOf(before.at(-1) ?? 0)).toBe(1);
  expect(streams()[0]?.behindMs).toBeLessThan(300);
});
