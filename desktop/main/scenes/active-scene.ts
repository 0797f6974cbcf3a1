/** Changes the scene that the studio shows, and tells the service which scene it is. */
import { sleep } from '#platform/os/sleep.ts';
import type { ServiceScenes } from './service-scenes.ts';

/** How long the app waits for an answer of the service before it goes on without the answer, in milliseconds. */
const LONGEST_WAIT_MS = 1000;

export type ActivateScene = ReturnType<typeof createActivateScene>;

export const soon = (telling: Promise<unknown>) => Promise.race([telling, sleep(LONGEST_WAIT_MS)]);

export function createActivateScene(service: Pick<ServiceScenes, 'activate'>) {
  let latest = 0;
  /**
   * Makes a scene the active scene at the service, and then shows it in OBS. The app waits at most a second for the
   * service and for `building`, a rebuild of the scene, before it calls `show`. Resolves to false if another scene was
   * chosen meanwhile.
   */
  return async (sceneId: number, show: () => Promise<boolean>, building?: Promise<unknown>): Promise<boolean> => {
    const turn = ++latest;
    const built = building?.catch(() => undefined);
    await soon(Promise.all([service.activate(sceneId), built]));
    return turn === latest && show();
  };
}
