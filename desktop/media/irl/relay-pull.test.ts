import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createPaperFfmpegs } from '../testing/paper-ffmpeg.ts';
import { RelayPull } from './relay-pull.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a pull that is asked for again goes on, and makes way for one from another address', () => {
  const { startFfmpeg, started, running } = createPaperFfmpegs();
  const options = { name: 'irl-health', rtmpListenPort: 1935, destPath: '/irl/Ahealth', saysNoFeed: false } as const;
  const pull = new RelayPull({ ...options, startFfmpeg });
  for (const address of ['rtmp://a/live/k', 'rtmp://a/live/k', 'rtmp://b/live/k']) pull.start(address);
  vi.advanceTimersByTime(10_000);
  expect(started.map(({ input }) => input)).toEqual(['rtmp://a/live/k', 'rtmp://b/live/k']);
  expect([...running].map(({ input }) => input)).toEqual(['rtmp://b/live/k']);
  pull.stop();
});
