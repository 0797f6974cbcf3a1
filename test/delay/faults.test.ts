/*
 * Disturbs a delayed broadcast and checks what viewers still get: by going live again during
 * draining, by damaging the buffer folder, with a full or slow drive, or by killing the media
 * process. `startBroadcast` supplies the common steps: `begin` publishes and sets the delay,
 * `isIn` waits for a phase, and `goesOn` proves that the first stream still runs. Drives are
 * mounted before `begin`, so that the buffer is written to them.
 */
import { readdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { eventually } from '../support/eventually.ts';
import { decode } from '../support/media.ts';
import { publishTestPicture, type TestPictureOptions } from '../support/test-picture.ts';
import { startDelayedPlane, type Way } from './delayed-plane.ts';
import { canMount, mountSlowDrive, mountSmallDrive } from './drives.ts';

vi.spyOn(console, 'log').mockReturnValue();

/** Viewers don't notice a gap of this length. */
const UNNOTICED_MS = 300;

async function startBroadcast(way: Way, picture: TestPictureOptions = {}) {
  const plane = await startDelayedPlane(way);
  // The tests rename, delete and mount here directly, so this must be the folder in which the app
  // keeps the delayed part.
  const bufferDir = join(plane.temporaryDir, 'vesk-delay-spool');
  const publish = () => {
    const obs = publishTestPicture(plane.ingestUrl, { refs: 4, ...picture });
    onTestFinished(() => obs.stop());
  };
  const isIn = (phase: string) => eventually(async () => (await plane.streaming.delayState()).phase === phase);
  const begin = async (sec: number) => {
    publish();
    await eventually(() => (plane.streams()[0]?.keyFrames ?? 0) > 1);
    expect(await plane.streaming.setDelay(sec)).toMatchObject({ ok: true });
  };
  // Counts from the moment of the call, so key frames from before the fault prove nothing: with 7
  // so far, it waits for the 10th. The stream must also be the same one, without an end and
  // without a successor.
  const goesOn = async () => {
    const [stream, ...others] = plane.streams();
    const before = stream?.keyFrames ?? 0;
    await eventually(() => (stream?.keyFrames ?? 0) > before + 2);
    expect([stream?.end, others]).toEqual([undefined, []]);
    // The stream may still be catching up after the fault, so the check is repeated until it
    // holds.
    await eventually(() => expect(stream?.behindMs).toBeLessThan(UNNOTICED_MS));
  };
  return { ...plane, bufferDir, publish, begin, isIn, goesOn };
}

test('after a Stop and a new Go Live, the broadcast continues and the delay fills up again', async () => {
  const { streaming, streams, begin, isIn } = await startBroadcast('relay');
  await begin(3);
  await isIn('live');
  streaming.stopFanOutOnly();
  await isIn('draining');
  // This has to come while the old delay still drains, or the stream would end and the new
  // broadcast would get a second one.
  streaming.setBroadcastIntent(true);
  await eventually(() => !streaming.shadow.delayDraining);
  await isIn('building');
  await isIn('live');
  expect(streams().map(({ end }) => end)).toEqual([undefined]);
});

test('the broadcast continues without a delay if the folder with the delayed part disappears', async () => {
  const { streaming, bufferDir, begin, isIn, goesOn } = await startBroadcast('platforms');
  await begin(6);
  await isIn('live');
  // The folder can't be deleted, because the app writes more files into it at the same time.
  renameSync(bufferDir, `${bufferDir}-elsewhere`);
  await isIn('off');
  expect((await streaming.delayState()).unavailableReason).toBe('spool-full');
  expect((await streaming.snapshot()).lastError).toContain('without the delay');
  await goesOn();
});

test('if a part of the delayed video gets lost, viewers miss only this part', async () => {
  const { streaming, bufferDir, begin, isIn, goesOn } = await startBroadcast('relay');
  await begin(12);
  await isIn('live');
  const [spool = ''] = readdirSync(bufferDir);
  const chunks = readdirSync(join(bufferDir, spool)).toSorted();
  rmSync(join(bufferDir, spool, chunks[2] ?? ''));
  // Waits until the loss shows in the reported delay, which falls from about 12 seconds to 11 or
  // less. Otherwise `goesOn` could succeed before viewers reach the gap.
  await eventually(async () => (await streaming.delayState()).activeSec <= 11);
  await goesOn();
  expect(await streaming.delayState()).toMatchObject({ phase: 'live', unavailableReason: '' });
});

test.skipIf(!canMount)('the broadcast continues without a delay if the drive is full', async () => {
  const { streaming, bufferDir, begin, isIn, goesOn } = await startBroadcast('relay');
  const fill = mountSmallDrive(bufferDir);
  await begin(6);
  await isIn('live');
  fill();
  await isIn('off');
  expect((await streaming.delayState()).unavailableReason).toBe('spool-full');
  await eventually(() => expect(streaming.shadow.news[0]?.title).toContain('without your full delay'));
  await goesOn();
});

test.skipIf(!canMount)('the broadcast continues without a delay if the drive is too slow', async () => {
  // 40,000 kbit/s are about 5 MB per second, ten times what the limit below lets the process
  // write.
  const { streaming, bufferDir, child, begin, isIn, goesOn } = await startBroadcast('platforms', { kbps: 40_000 });
  const limit = mountSlowDrive(bufferDir);
  limit(child().pid() ?? 0, 500_000);
  await begin(60);
  await isIn('off');
  expect((await streaming.delayState()).unavailableReason).toBe('spool-full');
  await goesOn();
});

test('after a crash viewers see the card until the delay has filled up again, and nothing without a delay', async () => {
  const crash = async (way: Way) => {
    const { streaming, child, streams, bufferDir, begin, isIn, publish } = await startBroadcast(way);
    await begin(5);
    await isIn('live');
    const old = readdirSync(bufferDir);
    const crashed = child();
    process.kill(crashed.pid() ?? 0, 'SIGKILL');
    // Waits for a different child that is already listening, because the new picture needs a
    // process that accepts it.
    await eventually(() => child() !== crashed && streaming.shadow.state === 'listening');
    publish();
    await eventually(() => (streams()[1]?.keyFrames ?? 0) > 0);
    await isIn('live');
    // Passes if at least one of the old entries is gone, so new entries beside them do no harm.
    expect(readdirSync(bufferDir)).not.toEqual(expect.arrayContaining(old));
    // Draining is switched off so that the stop doesn't first play out the held part.
    streaming.setDelayDrainOnStop(false);
    streaming.stopFanOutOnly();
    await eventually(() => streams()[1]?.end !== undefined);
    const { frames } = await decode(streams()[1]?.file ?? '');
    // Card frames have the number 0, so the new stream must start with at least 60 of them before
    // any program.
    expect(frames.slice(0, 60)).toEqual(Array(60).fill(0));
  };
  await Promise.all([crash('platforms'), crash('relay')]);
});
