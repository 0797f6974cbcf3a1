/** What goes wrong while viewers watch a delayed program must cost them as little as possible, and never the delay unseen. */
import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { eventually } from '../support/eventually.ts';
import { decode } from '../support/media.ts';
import { startMediaPlane } from '../support/media-plane.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';
import { publishTestPicture } from '../support/test-picture.ts';

vi.spyOn(console, 'log').mockReturnValue();

/** Timed tests are tried again, because a busy machine can make them late. */
const TIMED = { retry: 1, timeout: 120_000 };
const PATIENT = { timeoutMs: 30_000 };

async function startDelayed(sec: number) {
  const plane = await startMediaPlane({ platforms: 1, recordTo: temporaryFolder(), relayStatus: { enabled: false } });
  const publish = () => {
    const obs = publishTestPicture(plane.ingestUrl, { size: '640x360', refs: 4 });
    onTestFinished(() => obs.stop());
  };
  publish();
  const streams = () => plane.sinks[0]?.streams ?? [];
  const isIn = (phase: string) => eventually(async () => (await plane.streaming.delayState()).phase === phase, PATIENT);
  await eventually(() => (streams()[0]?.keyFrames ?? 0) > 1);
  expect(await plane.streaming.setDelay(sec)).toMatchObject({ ok: true });
  await isIn('live');
  return { plane, streaming: plane.streaming, streams, isIn, publish };
}

test('a Go Live takes back the Stop that still plays out, and the delay builds anew', TIMED, async () => {
  const { streaming, streams, isIn } = await startDelayed(3);
  streaming.stopFanOutOnly();
  await isIn('draining');
  streaming.setBroadcastIntent(true);
  await eventually(() => !streaming.shadow.delayDraining);
  await isIn('building');
  await isIn('live');
  expect(streams().map(({ end }) => end)).toEqual([undefined]);
});

test('a buffer that goes away ends the delay, not the broadcast', TIMED, async () => {
  const { plane, streaming, streams, isIn } = await startDelayed(6);
  rmSync(join(plane.temporaryDir, 'vesk-delay-spool'), { recursive: true });
  await isIn('off');
  expect((await streaming.delayState()).unavailableReason).toBe('spool-full');
  const [stream] = streams();
  const before = stream?.keyFrames ?? 0;
  await eventually(() => (stream?.keyFrames ?? 0) > before + 1);
  expect(streams()).toHaveLength(1);
  expect(stream?.longestSilenceMs).toBeLessThan(1000);
});

test('after a crash the broadcast comes back behind the card, never live', TIMED, async () => {
  const { plane, streaming, streams, isIn, publish } = await startDelayed(5);
  const spools = () => readdirSync(join(plane.temporaryDir, 'vesk-delay-spool'));
  const old = spools();
  const crashed = plane.child();
  process.kill(crashed.pid() ?? 0, 'SIGKILL');
  await eventually(() => plane.child() !== crashed && streaming.shadow.state === 'listening', PATIENT);
  publish();
  await eventually(() => (streams()[1]?.keyFrames ?? 0) > 0, PATIENT);
  await isIn('live');
  expect(spools()).not.toEqual(expect.arrayContaining(old));
  streaming.setDelayDrainOnStop(false);
  streaming.stopFanOutOnly();
  await eventually(() => streams()[1]?.end !== undefined);
  const { frames } = await decode(streams()[1]?.file ?? '');
  expect(frames.slice(0, 60)).toEqual(Array(60).fill(0));
});
