/** Makes a scene the active one at the service, which remembers the choice, and in the running OBS, which shows it. */
import { sleep } from '#platform/os/sleep.ts';
import type { ServiceScenes } from './service-scenes.ts';

/** OBS shows the scene after this long at the latest, even if the service hasn't answered. */
const LONGEST_WAIT_MS = 1000;

export type ActivateScene = ReturnType<typeof createActivateScene>;

export const soon = (telling: Promise<unknown>) => Promise.race([telling, sleep(LONGEST_WAIT_MS)]);

export function createActivateScene(service: Pick<ServiceScenes, 'activate'>) {
  let latest = 0;
  /**
   * Runs `show` unless another scene has been chosen meanwhile, and answers whether OBS shows the scene. `building`, a
   * rebuild of the scene, gets up to LONGEST_WAIT_MS to finish first.
   */
  return async (sceneId: number, show: () => Promise<boolean>, building?: Promise<unknown>): Promise<boolean> => {
    const turn = ++latest;
    const built = building?.catch(() => undefined);
    await soon(Promise.all([service.activate(sceneId), built]));
    return turn === latest && show();
  };
}
