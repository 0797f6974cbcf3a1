/** Shows the studio's picture in a page through OBS's virtual camera. */
import type { ObsClient } from '../connection/obs-client.ts';
import { inCameraTurn, switchVirtualCam } from './virtual-camera.ts';

/** By this name a page finds OBS's virtual camera among all cameras. */
export const VCAM_DEVICE_LABEL = 'OBS Virtual Camera';
/** How long the virtual camera stays on after a page last asked for it. */
export const VCAM_GRACE_MS = 8000;

const NOT_RUNNING = { ok: true, running: false };

type Obs = Pick<ObsClient, 'request'>;

export function createCameraPreview(runningObs: () => Obs | undefined) {
  let isWatched = false;
  let grace: NodeJS.Timeout | undefined;

  const release = async () => {
    isWatched = false;
    clearTimeout(grace);
    const obs = runningObs();
    if (!obs) return;
    // A page may open a preview while the app waits for its turn. The camera then stays on.
    await inCameraTurn(obs, async () => {
      if (!isWatched) await switchVirtualCam(obs, false);
    });
  };

  const watch = async (obs: Obs) => {
    isWatched = true;
    clearTimeout(grace);
    grace = setTimeout(() => {
      console.log('[vcam-preview] no preview activity within grace — releasing OBS virtual camera');
      void release();
    }, VCAM_GRACE_MS).unref();
    const started = await inCameraTurn(obs, async () => (isWatched ? switchVirtualCam(obs, true) : undefined));
    if (!started) return NOT_RUNNING;
    return started.ok ? { ok: true, running: true, deviceLabel: VCAM_DEVICE_LABEL } : { ok: false, running: false };
  };

  return {
    release,
    /** An open preview must repeat the call with `true` within `VCAM_GRACE_MS`, or the camera goes off. */
    async setActive(isActive: boolean): Promise<{ ok: boolean; running: boolean; deviceLabel?: string }> {
      const obs = runningObs();
      if (isActive) return obs ? watch(obs) : NOT_RUNNING;
      await release();
      return NOT_RUNNING;
    },
  };
}
