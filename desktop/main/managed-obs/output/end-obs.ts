/** Ends a managed OBS without losing what was edited in it, and so that the ingest sees an orderly end. */
import { sleep } from '#platform/os/sleep.ts';
import type { ObsClient } from '../connection/obs-client.ts';
import { call } from '../connection/requests.ts';
import type { ObsProgram } from '../launch/obs-program.ts';
import { PROBE_SCENE } from '../scene-name.ts';
import { stopRecording } from './recording.ts';
import { stopStream } from './stream.ts';

/** OBS has written its scenes 60 ms after one was removed. */
const SAVED_AFTER_MS = 150;

/** Never fails. Completes when OBS is gone. */
export async function endObs(program: ObsProgram, obs: ObsClient): Promise<void> {
  program.watchdog?.kill('SIGKILL');
  await Promise.all([saveScenes(obs), stopRecording(obs), stopStream(obs)]);
  obs.close();
  await program.end();
}

/** OBS saves its scenes only when it is closed or when one comes or goes, and it is killed next. */
async function saveScenes(obs: ObsClient): Promise<void> {
  for (const request of ['CreateScene', 'RemoveScene']) {
    await call(obs, request, { sceneName: PROBE_SCENE }).catch(() => undefined);
  }
  await sleep(SAVED_AFTER_MS, obs.gone);
}
