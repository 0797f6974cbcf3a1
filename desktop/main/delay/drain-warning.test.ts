import { expect, test, vi } from 'vitest';
import { drainNotice } from '#shared/irl/delay/drain-notice.ts';
import { createDrainWarning } from './drain-warning.ts';

test('warns once for each Stop after which viewers still watch the ending', () => {
  const log = vi.spyOn(console, 'log').mockReturnValue();
  const bodies: string[] = [];
  const openStreamerWindow = vi.fn();
  const warn = createDrainWarning({ tellStreamer: ({ body }) => void bodies.push(body), openStreamerWindow });
  for (const seconds of [12, 11, 0, undefined, 0, undefined, 5]) {
    warn({ delayDrain: seconds === undefined ? null : drainNotice(seconds, 0) });
  }
  expect(bodies.map((body) => /\d+:\d+/.exec(body)?.[0])).toEqual(['0:12', '0:05']);
  expect(openStreamerWindow).toHaveBeenCalledTimes(2);
  log.mockRestore();
});
