/** Makes a scene the active one: at the service, so that it stays so, and in the running OBS, so that it shows. */
import { sleep } from '#platform/os/sleep.ts';
import type { ServiceScenes } from './service-scenes.ts';

/** The picture changes in time, also while the service is silent. */
const LONGEST_WAIT_MS = 1000;

export type ActivateScene = ReturnType<typeof createActivateScene>;

export const soon = (telling: Promise<unknown>) => Promise.race([telling, sleep(LONGEST_WAIT_MS)]);

export function createActivateScene(service: Pick<ServiceScenes, 'activate'>) {
  let latest = 0;
  /**
   * `show` changes the picture, unless another scene has been chosen meanwhile. Answers whether it did. `building` may change
   * the scene before that.
   */
  return async (sceneId: number, show: () => Promise<boolean>, building?: Promise<unknown>): Promise<boolean> => {
    const turn = ++latest;
    const built = building?.catch(() => undefined);
    await soon(Promise.all([service.activate(sceneId), built]));
    return turn === latest && show();
  };
}
