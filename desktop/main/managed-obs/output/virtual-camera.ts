/**
 * OBS's program as a camera of the PC, from which the studio's preview takes its picture. The device belongs to the whole
 * system, so it is held only while somebody looks.
 */
import { errorText } from '#shared/error-text.ts';
import type { ObsClient } from '../connection/obs-client.ts';
import { call } from '../connection/requests.ts';

type Obs = Pick<ObsClient, 'request'> | undefined;

/** Not `ok` when the state is unknown or not the wanted one. */
export type VirtualCamResult = { readonly ok: true; readonly outputActive: boolean } | { readonly ok: false };

const UNKNOWN: VirtualCamResult = { ok: false };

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

/** OBS takes some settings only while no output runs. */
export async function withoutVirtualCam<Answer>(obs: Obs, run: () => Promise<Answer>): Promise<Answer> {
  if (!(await runs(obs))) return run();
  await stopVirtualCam(obs);
  try {
    return await run();
  } finally {
    await startVirtualCam(obs);
  }
}

async function runs(obs: Obs): Promise<boolean> {
  const status = await getVirtualCamStatus(obs);
  return status.ok && status.outputActive;
}
