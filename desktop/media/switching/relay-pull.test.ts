/*
 * Checks when `RelayPull` starts, replaces and ends its ffmpeg, and what it logs. Simulated
 * ffmpegs record each start, and fake timers carry the pull through its checks and retries without
 * real waiting. The timers must be fake before a pull starts, because it sets its first timer at
 * once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createPaperFfmpegs } from '../testing/paper-ffmpeg.ts';
import { RelayPull } from './relay-pull.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a pull that is asked for again goes on, and a pull from another address replaces it', () => {
  const { startFfmpeg, started, running } = createPaperFfmpegs();
  const options = { name: 'irl-health', rtmpListenPort: 1935, destPath: '/irl/Ahealth', isForViewers: false } as const;
  const pull = new RelayPull({ ...options, startFfmpeg });
  for (const address of ['rtmp://a/live/k', 'rtmp://a/live/k', 'rtmp://b/live/k']) pull.start(address);
  // Long enough for several retries, so an ffmpeg started again by the replaced pull would show up
  // in `started`.
  vi.advanceTimersByTime(10_000);
  expect(started.map(({ input }) => input)).toEqual(['rtmp://a/live/k', 'rtmp://b/live/k']);
  expect([...running].map(({ input }) => input)).toEqual(['rtmp://b/live/k']);
  pull.stop();
});

test('a pull ends before the studio publishes, and the log does not say that the phone has no picture', () => {
  const log = vi.spyOn(console, 'log').mockReturnValue();
  const { startFfmpeg, started, running } = createPaperFfmpegs();
  let mayPull = true;
  const options = { name: 'irl-puller', rtmpListenPort: 1935, destPath: '/irl/A', isForViewers: true } as const;
  const pull = new RelayPull({ ...options, startFfmpeg, mayPull: () => mayPull });
  pull.start('rtmp://a/live/k');
  mayPull = false;
  vi.advanceTimersByTime(200);
  expect(running.size).toBe(0);
  // The first ffmpeg ended after about 100 ms. The retry at about 2100 ms finds the guard and
  // looks again 3000 ms later, when pulling is allowed.
  vi.advanceTimersByTime(4000);
  mayPull = true;
  vi.advanceTimersByTime(4000);
  expect(log.mock.calls.flat().filter((line) => line.includes('no feed'))).toEqual([]);
  started.at(-1)?.say('Connection refused');
  started.at(-1)?.end({ code: 1 });
  expect(log).toHaveBeenLastCalledWith(
    '[irl-puller] no feed yet at a (code=1 sig=null) — Connection refused — retrying silently',
  );
  pull.stop();
  log.mockRestore();
});
