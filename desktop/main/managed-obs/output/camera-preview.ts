/** Shows a page the studio's program through OBS's virtual camera, which no other program gets meanwhile. */
import { sleep } from '#platform/os/sleep.ts';
import { createInTurn } from '#shared/in-turn.ts';
import type { ObsClient } from '../connection/obs-client.ts';
import { getVirtualCamStatus, startVirtualCam, stopVirtualCam } from './virtual-camera.ts';

/** The page looks for a camera of this name. */
export const VCAM_DEVICE_LABEL = 'OBS Virtual Camera';
/** A page that still shows the preview says so more often. */
export const VCAM_GRACE_MS = 8000;

/** OBS starts and stops the camera a moment after it has said so. */
const SETTLED = { looks: 20, everyMs: 100 };

const NOT_RUNNING = { ok: true, running: false };

type Obs = Pick<ObsClient, 'request'>;

export function createCameraPreview(runningObs: () => Obs | undefined) {
  let isWatched = false;
  let grace: NodeJS.Timeout | undefined;
  // A start that is under way when the preview closes is followed by a stop; what was wanted last holds.
  const inTurn = createInTurn();

  const release = async () => {
    isWatched = false;
    clearTimeout(grace);
    const obs = runningObs();
    await inTurn(async () => {
      if (!isWatched && obs) await turn(obs, false);
    });
  };

  const watch = async (obs: Obs) => {
    isWatched = true;
    clearTimeout(grace);
    grace = setTimeout(() => {
      console.log('[vcam-preview] no preview activity within grace — releasing OBS virtual camera');
      void release();
    }, VCAM_GRACE_MS).unref();
    const started = await inTurn(async () => (isWatched ? turn(obs, true) : undefined));
    if (!started) return NOT_RUNNING;
    return started.ok ? { ok: true, running: true, deviceLabel: VCAM_DEVICE_LABEL } : { ok: false, running: false };
  };

  return {
    release,
    /** `isActive` is repeated for as long as the preview is open. */
    async setActive(isActive: boolean): Promise<{ ok: boolean; running: boolean; deviceLabel?: string }> {
      const obs = runningObs();
      if (isActive) return obs ? watch(obs) : NOT_RUNNING;
      await release();
      return NOT_RUNNING;
    },
  };
}

/** Completes when it has happened: asked to stop a camera that is just starting, OBS would say that none runs. */
async function turn(obs: Obs, isOn: boolean) {
  const result = await (isOn ? startVirtualCam(obs) : stopVirtualCam(obs));
  for (let look = 0; result.ok && look < SETTLED.looks; look++) {
    const status = await getVirtualCamStatus(obs);
    if (!status.ok || status.outputActive === isOn) break;
    await sleep(SETTLED.everyMs);
  }
  return result;
}
