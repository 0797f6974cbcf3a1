/**
 * Remembers the sources that the streamer has prepared in the preview of OBS's studio mode and that viewers don't see
 * yet. After a crash, OBS would otherwise show these sources to viewers at once.
 */
import { filledText } from '#shared/outside-data.ts';
import type { ObsClient, ObsEvent } from '../connection/obs-client.ts';
import { call } from '../connection/requests.ts';
import { readSceneItems } from '../scene-build/scene-items.ts';

interface Changes {
  /**
   * The ids of the items that the streamer has hidden in OBS's studio mode. In this mode, changes reach viewers only
   * later, so viewers may still see these items.
   */
  readonly takenOff: Set<unknown>;
  /** The names of the sources that the streamer has added or shown in OBS's studio mode. Viewers don't see them yet. */
  readonly prepared: Set<string>;
}

export class Preview {
  /** What has changed in each scene since viewers last saw the scene, by the scene's name. */
  readonly #changes = new Map<string, Changes>();

  get isEmpty(): boolean {
    return this.#changes.size === 0;
  }

  isPrepared(sceneName: string, sourceName: string): boolean {
    return this.#changes.get(sceneName)?.prepared.has(sourceName) ?? false;
  }

  hear({ eventType, eventData }: ObsEvent, obs: Pick<ObsClient, 'request'>): void {
    const { sceneItemId: id, sceneItemEnabled } = eventData;
    const sceneName = filledText(eventData.sceneName);
    if (sceneName === undefined) return;
    if (eventType === 'CurrentProgramSceneChanged') this.#changes.delete(sceneName);
    if (eventType === 'SceneItemCreated') this.#in(sceneName).prepared.add(String(eventData.sourceName));
    if (eventType !== 'SceneItemEnableStateChanged') return;
    const { takenOff } = this.#in(sceneName);
    if (sceneItemEnabled === false) takenOff.add(id);
    else if (!takenOff.has(id)) void this.#notePrepared(sceneName, id, obs);
  }

  #in(sceneName: string): Changes {
    const changes = this.#changes.get(sceneName) ?? { takenOff: new Set(), prepared: new Set() };
    this.#changes.set(sceneName, changes);
    return changes;
  }

  async #notePrepared(sceneName: string, id: unknown, obs: Pick<ObsClient, 'request'>): Promise<void> {
    const { prepared } = this.#in(sceneName);
    const items = await call(obs, 'GetSceneItemList', { sceneName }).then(readSceneItems, () => []);
    for (const item of items) if (item.id === id) prepared.add(item.inputName);
  }
}
