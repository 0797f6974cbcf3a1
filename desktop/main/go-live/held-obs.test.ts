import { setImmediate } from 'node:timers/promises';
import { expect, test } from 'vitest';
import type { StatusEvent } from '#protocol/streaming-snapshot.ts';
import type { ObsStream } from '#shared/streaming/obs-stream.ts';
import { admitNewObs } from './held-obs.ts';

test('an OBS that came back to a stopped broadcast and crashed is on air again when the streamer starts it anew', async () => {
  let tell = (_status: StatusEvent) => {};
  let hasStarted = false;
  const admitted: boolean[] = [];
  const streaming = {
    on: (_event: string, listener: typeof tell) => void (tell = listener),
    streamerObsIsNew: () => void admitted.push(hasStarted),
  };
  admitNewObs(streaming as never, () => Promise.resolve(hasStarted));
  const hear = async (obsStream: ObsStream) => {
    tell({ _shadow: { obsStream } } as StatusEvent);
    await setImmediate();
  };
  await hear({ word: 'stopped', lostAt: 1 });
  await hear({ word: 'held', lostAt: null });
  await hear({ word: 'held', lostAt: 2 });
  expect(admitted).toEqual([]);
  hasStarted = true;
  await hear({ word: 'held', lostAt: null });
  expect(admitted).toEqual([true]);
});
