import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { seededRandom } from '#shared/testing/random.ts';
import { createCameraPreview, VCAM_GRACE_MS } from './camera-preview.ts';
import { withoutVirtualCam } from './virtual-camera.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());
for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockReturnValue();

test('without a running studio a preview is told that no camera runs', async () => {
  const preview = createCameraPreview(() => undefined);
  expect(await preview.setActive(true)).toEqual({ ok: true, running: false });
});

test('the camera runs while a preview is open and is released 8 s later, after any order of calls', async () => {
  const random = seededRandom(18);
  for (let run = 0; run < 500; run++) {
    const camera = { isOn: false, fails: false };
    const request = async (type: string) => {
      await new Promise((resolve) => setTimeout(resolve, random.int(0, 500)));
      if (type === 'GetVirtualCamStatus') return { outputActive: camera.isOn };
      const isStart = type === 'StartVirtualCam';
      if (camera.isOn === isStart || (isStart && camera.fails)) throw new Error('refused');
      setTimeout(() => (camera.isOn = isStart), 300);
      return {};
    };
    const obs = { request };
    const preview = createCameraPreview(() => obs);
    for (let step = 0; step < 6; step++) {
      camera.fails = random.chance(0.2);
      void preview.setActive(random.chance(0.6));
      await vi.advanceTimersByTimeAsync(random.int(0, 9000));
    }
    camera.fails = false;
    void preview.setActive(true);
    // An open preview asks for the camera every 4 s. After 40 s, OBS has finished all random starts and stops.
    for (let beat = 0; beat < 10; beat++) {
      await vi.advanceTimersByTimeAsync(4000);
      void preview.setActive(true);
    }
    expect(camera.isOn).toBe(true);
    await vi.advanceTimersByTimeAsync(VCAM_GRACE_MS - 1);
    expect(camera.isOn).toBe(true);
    await vi.advanceTimersByTimeAsync(3001);
    expect(camera.isOn).toBe(false);
  }
});

test('a camera that is paused while its preview closes does not come on again', async () => {
  let isOn = false;
  const request = async (type: string) => {
    if (type !== 'GetVirtualCamStatus') setTimeout(() => (isOn = type === 'StartVirtualCam'), 300);
    return { outputActive: isOn };
  };
  const obs = { request };
  const preview = createCameraPreview(() => obs);
  void preview.setActive(true);
  await vi.advanceTimersByTimeAsync(1000);
  const during = vi.fn(async () => {
    expect(isOn).toBe(false);
    await new Promise((resolve) => setTimeout(resolve, 1000));
  });
  void withoutVirtualCam(obs, during);
  await vi.advanceTimersByTimeAsync(800);
  void preview.setActive(false);
  await vi.advanceTimersByTimeAsync(5000);
  expect([during.mock.calls.length, isOn]).toEqual([1, false]);
});
