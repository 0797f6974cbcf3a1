/**
 * Remembers where viewers see each item of the current scene, so that the app can put the items back there after a
 * crash of OBS. Without that, viewers would suddenly see the items at the places to which the streamer has moved them
 * only in the preview of OBS's studio mode.
 */
import { isDeepStrictEqual } from 'node:util';
import type { ObsClient, ObsData, ObsEvent } from '../connection/obs-client.ts';
import { call, obsCanvas } from '../connection/requests.ts';
import { copyOfTransform, readSceneItems, type SceneItem } from '../scene-build/scene-items.ts';

type Obs = Pick<ObsClient, 'request'>;

interface Seen {
  readonly sceneName: string;
  readonly canvas: object | undefined;
  readonly items: readonly SceneItem[];
}

export class SeenPlaces {
  #seen: Seen | undefined;
  /**
   * The ids of the items that the streamer has moved in the preview of OBS's studio mode. Viewers still see these items
   * at their old places.
   */
  readonly #moved = new Set<unknown>();
  /**
   * In OBS's studio mode, the streamer may have moved items in the preview before OBS crashed. These requests move the
   * items there again, in the preview of the restarted OBS.
   */
  #prepared: readonly ObsData[] = [];

  /**
   * Notes which items the streamer moves in the preview of OBS's studio mode. While studio mode is on, call this
   * function with every event of OBS.
   */
  hear({ eventType, eventData }: ObsEvent, obs: Obs): void {
    if (eventType === 'CurrentProgramSceneChanged' || eventType === 'StudioModeStateChanged') void this.look(obs);
    const isOnProgram = eventData.sceneName === this.#seen?.sceneName;
    if (eventType === 'SceneItemTransformChanged' && isOnProgram) this.#moved.add(eventData.sceneItemId);
  }

  /**
   * Asks OBS for the places of all items in the scene that viewers see, and remembers them. Call this function only
   * while the streamer has moved no items in the preview. Otherwise OBS would tell the new places, which viewers don't
   * see yet. Never throws.
   */
  async look(obs: Obs): Promise<void> {
    this.#moved.clear();
    try {
      const { currentProgramSceneName } = await call(obs, 'GetCurrentProgramScene');
      const sceneName = String(currentProgramSceneName);
      const items = readSceneItems(await call(obs, 'GetSceneItemList', { sceneName }));
      this.#seen = { sceneName, items, canvas: await obsCanvas(obs) };
    } catch {
      this.#seen = undefined; // OBS has died, or is just opening another scene collection.
    }
  }

  /**
   * Moves the items of the scene `sceneName` in a restarted OBS to the places where viewers last saw them. Call this
   * function before viewers see the scene. `former` maps each input's new name to its name before the restart. Never
   * throws.
   */
  async restore(obs: Obs, sceneName: string | undefined, former: ReadonlyMap<string, string>): Promise<void> {
    const seen = this.#seen;
    this.#prepared = [];
    if (!seen || seen.sceneName !== sceneName || this.#moved.size === 0) return;
    try {
      if (!isDeepStrictEqual(await obsCanvas(obs), seen.canvas)) return;
      for (const { id, inputName, transform } of readSceneItems(await call(obs, 'GetSceneItemList', { sceneName }))) {
        const isSame = (item: SceneItem) =>
          item.id === id && [inputName, former.get(inputName)].includes(item.inputName) && this.#moved.has(id);
        const before = seen.items.find(isSame);
        if (!before) continue;
        const item = { sceneName, sceneItemId: id };
        await call(obs, 'SetSceneItemTransform', { ...item, sceneItemTransform: copyOfTransform(before.transform) });
        this.#prepared = [...this.#prepared, { ...item, sceneItemTransform: copyOfTransform(transform) }];
      }
    } catch {
      // OBS has died, or has refused to move an item back to where viewers saw it. The app doesn't try again.
    }
  }

  /**
   * After a restart of OBS, `restore` has moved the items back to where viewers last saw them. This function moves them
   * again to where the streamer had put them in OBS's studio mode. Never throws.
   */
  async prepareAgain(obs: Obs): Promise<void> {
    const prepared = this.#prepared;
    this.#prepared = [];
    for (const move of prepared) await call(obs, 'SetSceneItemTransform', move).catch(() => undefined);
  }
}
