/** The streamer changes the delay while live. The platform sees one stream, and every frame as late as it should be. */
import { expect, test, vi } from 'vitest';
import { eventually } from '../support/eventually.ts';
import { decode } from '../support/media.ts';
import { startMediaPlane } from '../support/media-plane.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';
import { publishTestPicture } from '../support/test-picture.ts';

vi.spyOn(console, 'log').mockReturnValue();

/** Timed tests are tried again, because a busy machine can make them late. */
const TIMED = { retry: 1, timeout: 120_000 };
const CONFIRMED = { jumpCutConfirmed: true };
const FPS = 30;

/** The numbers of the program's frames, apart wherever the card was on air or frames were skipped. */
function stretches(frames: readonly number[]): number[][] {
  const found: number[][] = [];
  frames.forEach((frame, at) => {
    if (frame === 0) return; // the card
    if (frames[at - 1] === frame - 1) found.at(-1)?.push(frame);
    else found.push([frame]);
  });
  return found;
}

test('a delay is set, raised, lowered, and plays out after a Stop', TIMED, async () => {
  const plane = await startMediaPlane({ platforms: 1, recordTo: temporaryFolder(), relayStatus: { enabled: false } });
  const { streaming, sinks } = plane;
  const isHeld = (sec: number) =>
    eventually(
      async () => {
        const { phase, activeSec } = await streaming.delayState();
        return phase === 'live' && Math.abs(activeSec - sec) <= 1;
      },
      { timeoutMs: 30_000 },
    );
  const obs = publishTestPicture(plane.ingestUrl, { size: '640x360', fps: FPS, refs: 4 });
  const stream = await eventually(() => sinks[0]?.streams[0] ?? false);
  await eventually(() => stream.keyFrames > 2);

  expect(await streaming.setDelay(4)).toEqual({ ok: true, targetSec: 4, clamped: false, reason: '' });
  await isHeld(4);
  await streaming.setDelay(8);
  await isHeld(8);
  expect(await streaming.setDelay(3)).toMatchObject({ ok: false, reason: 'jump-cut-not-confirmed', targetSec: 8 });
  await streaming.setDelay(3, CONFIRMED);
  await isHeld(3);

  const [stoppedAt, lastFrame] = [Date.now(), obs.frame()];
  streaming.stopFanOutOnly();
  await eventually(() => streaming.shadow.delayDraining);
  await obs.stop();
  await eventually(() => stream.end !== undefined);
  const end = stream.end;

  expect(sinks[0]?.streams).toHaveLength(1);
  expect(end?.how).toBe('unpublished');
  expect((end?.at ?? 0) - stoppedAt).toBeGreaterThan(2000);
  const { frames, errors } = await decode(stream.file ?? '');
  expect(errors).toEqual([]);
  const [live = [], first = [], raised = [], lowered = [], ...others] = stretches(frames);
  expect(others).toEqual([]);
  const lost = (before: number[], after: number[]) => (after[0] ?? 0) - (before.at(-1) ?? 0) - 1;
  expect(lost(live, first)).toBeLessThan(FPS);
  expect(lost(first, raised)).toBe(0);
  expect(lost(raised, lowered)).toBeGreaterThan(3 * FPS);
  // The end is complete, and nothing came after the Stop.
  expect(Math.abs((lowered.at(-1) ?? 0) - lastFrame)).toBeLessThan(FPS / 2);
});

test('every broadcast gets the delay that was set, and nothing from before its beginning', TIMED, async () => {
  const plane = await startMediaPlane({ platforms: 1, recordTo: temporaryFolder(), relayStatus: { enabled: false } });
  const { streaming, sinks } = plane;
  const streams = () => sinks[0]?.streams ?? [];
  const obs = publishTestPicture(plane.ingestUrl, { size: '640x360', fps: FPS, refs: 4 });
  await eventually(() => (streams()[0]?.keyFrames ?? 0) > 1);
  await streaming.setDelay(3);
  await eventually(async () => (await streaming.delayState()).phase === 'live');
  streaming.stopFanOutOnly();
  await eventually(() => streams()[0]?.end !== undefined);
  await new Promise((resolve) => setTimeout(resolve, 2000));

  const frameAtGoLive = obs.frame();
  streaming.setBroadcastIntent(true);
  await eventually(() => (streams()[1]?.keyFrames ?? 0) > 0);
  await eventually(async () => (await streaming.delayState()).phase === 'live');
  await new Promise((resolve) => setTimeout(resolve, 1000));
  streaming.setDelayDrainOnStop(false);
  streaming.stopFanOutOnly();
  await eventually(() => streams()[1]?.end !== undefined);
  await obs.stop();

  const second = await decode(streams()[1]?.file ?? '');
  expect(second.frames[0]).toBe(0);
  const [program = []] = stretches(second.frames);
  expect(program[0]).toBeGreaterThanOrEqual(frameAtGoLive);
});
