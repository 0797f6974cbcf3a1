import { beforeEach, expect, test, vi } from 'vitest';
import { getVirtualCamStatus, startVirtualCam, stopVirtualCam } from './virtual-camera.ts';

const warn = vi.spyOn(console, 'warn');

beforeEach(() => {
  vi.spyOn(console, 'log').mockReturnValue();
  warn.mockReset();
});

/** An OBS that refuses to start or stop, and answers about its camera what is listed. */
function stubbornObs(...running: (boolean | 'refused')[]) {
  const request = async (type: string) => {
    const outputActive = type === 'GetVirtualCamStatus' ? running.shift() : 'refused';
    if (outputActive === 'refused' || outputActive === undefined) throw new Error('refused');
    return { outputActive };
  };
  return { request };
}

test.each([
  ['runs already', startVirtualCam, [true], { ok: true, outputActive: true }, 0],
  ['was started by another', startVirtualCam, [false, true], { ok: true, outputActive: true }, 0],
  ['says nothing', startVirtualCam, ['refused', 'refused'], { ok: false }, 1],
  ['has stopped already', stopVirtualCam, [false], { ok: true, outputActive: false }, 0],
  ["doesn't stop", stopVirtualCam, [true], { ok: false }, 0],
] as const)('a camera that %s', async (_, operation, running, result, warnings) => {
  expect(await operation(stubbornObs(...running))).toEqual(result);
  expect(warn).toHaveBeenCalledTimes(warnings);
});

test('without a studio there is no camera', async () => {
  for (const operation of [getVirtualCamStatus, startVirtualCam, stopVirtualCam]) {
    expect(await operation(undefined)).toEqual({ ok: false });
  }
});
