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
   * Shows the scene once `isReady` has resolved. The service delays that by a second at most. Resolves to false if
   * another scene was chosen meanwhile.
   */
  return async (sceneId: number, show: () => Promise<boolean>, isReady?: Promise<unknown>): Promise<boolean> => {
    const turn = ++latest;
    await Promise.all([forAtMostASecond(service.activate(sceneId)), isReady]);
    return turn === latest && show();
  };
}
