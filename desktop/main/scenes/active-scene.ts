/** Chooses which scene OBS shows. The service remembers the choice. */
import { sleep } from '#platform/os/sleep.ts';
import type { ServiceScenes } from './service-scenes.ts';

/** How long the app waits for the service's answer before OBS shows the scene anyway. */
const LONGEST_WAIT_MS = 1000;

export type ActivateScene = ReturnType<typeof createActivateScene>;

export const soon = (telling: Promise<unknown>) => Promise.race([telling, sleep(LONGEST_WAIT_MS)]);

export function createActivateScene(service: Pick<ServiceScenes, 'activate'>) {
  let latest = 0;
  /**
   * Tells the service which scene the streamer has chosen and calls `show`, unless they have chosen another scene
   * meanwhile. Resolves to true if OBS shows the scene. If `building` is a rebuild of the scene, the app waits for it,
   * but only a second.
   */
  return async (sceneId: number, show: () => Promise<boolean>, building?: Promise<unknown>): Promise<boolean> => {
    const turn = ++latest;
    const built = building?.catch(() => undefined);
    await soon(Promise.all([service.activate(sceneId), built]));
    return turn === latest && show();
  };
}
