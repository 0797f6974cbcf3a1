import { beforeEach, expect, test, vi } from 'vitest';
import { getVirtualCamStatus, startVirtualCam, stopVirtualCam } from './virtual-camera.ts';

const warn = vi.spyOn(console, 'warn');

beforeEach(() => {
  vi.spyOn(console, 'log').mockReturnValue();
  warn.mockReset();
});

/** A stand-in for OBS that refuses to switch its camera. `running` holds its answers whether the camera runs. */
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
  ['another request has just started', startVirtualCam, [false, true], { ok: true, outputActive: true }, 0],
  ["doesn't start, and whose state is unknown", startVirtualCam, ['refused', 'refused'], { ok: false }, 1],
  ['has stopped already', stopVirtualCam, [false], { ok: true, outputActive: false }, 0],
  ["doesn't stop", stopVirtualCam, [true], { ok: false }, 0],
] as const)('the result is right for a virtual camera that %s', async (_, operation, running, result, warnings) => {
  expect(await operation(stubbornObs(...running))).toEqual(result);
  expect(warn).toHaveBeenCalledTimes(warnings);
});

test('without a running studio the virtual camera can not be read, started or stopped', async () => {
  for (const operation of [getVirtualCamStatus, startVirtualCam, stopVirtualCam]) {
    expect(await operation(undefined)).toEqual({ ok: false });
  }
});
