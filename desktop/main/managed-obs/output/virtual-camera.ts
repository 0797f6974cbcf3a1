/**
 * OBS's program as a camera of the PC, from which the studio's preview takes its picture. The device belongs to the whole
 * system, so it is held only while somebody looks.
 */
import { sleep } from '#platform/os/sleep.ts';
import { errorText } from '#shared/error-text.ts';
import { createTurns } from '#shared/in-turn.ts';
import type { ObsClient } from '../connection/obs-client.ts';
import { call } from '../connection/requests.ts';

type Obs = Pick<ObsClient, 'request'> | undefined;

/** Not `ok` when the state is unknown or not the wanted one. */
export type VirtualCamResult = { readonly ok: true; readonly outputActive: boolean } | { readonly ok: false };

const UNKNOWN: VirtualCamResult = { ok: false };

/** OBS starts and stops the camera a moment after it has said so. */
const SETTLED = { looks: 20, everyMs: 100 };

/** For all who switch a camera: one that is off for a moment must not come on again after its preview has closed. */
export const inCameraTurn = createTurns();

export async function getVirtualCamStatus(obs: Obs): Promise<VirtualCamResult> {
  if (!obs) return UNKNOWN;
  return call(obs, 'GetVirtualCamStatus').then(
    ({ outputActive }) => ({ ok: true, outputActive: outputActive === true }),
    () => UNKNOWN,
  );
}

export async function startVirtualCam(obs: Obs): Promise<VirtualCamResult> {
  if (!obs) return UNKNOWN;
  // Some versions of OBS refuse to start a camera that runs.
  if (await runs(obs)) return { ok: true, outputActive: true };
  try {
    await call(obs, 'StartVirtualCam');
    console.log('[vcam] StartVirtualCam OK — OBS virtual camera output active');
    return { ok: true, outputActive: true };
  } catch (error) {
    if (await runs(obs)) return { ok: true, outputActive: true }; // Another start came first.
    console.warn(
      `[vcam] StartVirtualCam FAILED: ${errorText(error)} — is the OBS virtualcam DirectShow filter registered? (regsvr32 obs-virtualcam-module64.dll)`,
    );
    return UNKNOWN;
  }
}

export async function stopVirtualCam(obs: Obs): Promise<VirtualCamResult> {
  if (!obs) return UNKNOWN;
  try {
    await call(obs, 'StopVirtualCam');
    return { ok: true, outputActive: false };
  } catch {
    const status = await getVirtualCamStatus(obs); // OBS refuses when it has stopped already.
    return status.ok && !status.outputActive ? status : UNKNOWN;
  }
}

/** Completes when it has happened: asked to stop a camera that is just starting, OBS would say that none runs. */
export async function switchVirtualCam(obs: NonNullable<Obs>, isOn: boolean): Promise<VirtualCamResult> {
  const result = await (isOn ? startVirtualCam(obs) : stopVirtualCam(obs));
  for (let look = 0; result.ok && look < SETTLED.looks; look++) {
    const status = await getVirtualCamStatus(obs);
    if (!status.ok || status.outputActive === isOn) break;
    await sleep(SETTLED.everyMs);
  }
  return result;
}

/** OBS takes some settings only while no output runs. */
export const withoutVirtualCam = <Answer>(obs: NonNullable<Obs>, run: () => Promise<Answer>): Promise<Answer> =>
  inCameraTurn(obs, async () => {
    if (!(await runs(obs))) return run();
    await switchVirtualCam(obs, false);
    try {
      return await run();
    } finally {
      await switchVirtualCam(obs, true);
    }
  });

async function runs(obs: Obs): Promise<boolean> {
  const status = await getVirtualCamStatus(obs);
  return status.ok && status.outputActive;
}
