/** Changes the scene that the studio shows, and tells the service which scene it is. */
import { sleep } from '#platform/os/sleep.ts';
import type { ServiceScenes } from './service-scenes.ts';

/** How long the app waits for the service before it goes on without an answer. */
const LONGEST_WAIT_MS = 1000;

export type ActivateScene = ReturnType<typeof createActivateScene>;

export const forAtMostASecond = (telling: Promise<unknown>) => Promise.race([telling, sleep(LONGEST_WAIT_MS)]);

export function createActivateScene(service: Pick<ServiceScenes, 'activate'>) {
  let latest = 0;
  /**
   * The service and `building`, a rebuild of the scene, delay `show` by a second at most. Resolves to false if another
   * scene was chosen meanwhile.
   */
  return async (sceneId: number, show: () => Promise<boolean>, building?: Promise<unknown>): Promise<boolean> => {
    const turn = ++latest;
    const built = building?.catch(() => undefined);
    await forAtMostASecond(Promise.all([service.activate(sceneId), built]));
    return turn === latest && show();
  };
}
