/** What the app knows of the scenes in the running OBS: which version of the service's scenes they show. */
import { isDeepStrictEqual } from 'node:util';
import { createInTurn } from '#shared/in-turn.ts';
import type { Scene } from '#shared/scene-schema/scene.ts';
import type { SceneRow } from './service-scenes.ts';

export type ScenesInObs = ReturnType<typeof createScenesInObs>;

export function createScenesInObs() {
  const versions = new Map<number, SceneRow>();
  const builds = new Map<number, SceneRow>();
  const visible = new Map<string, boolean>();
  let sceneOnProgram: number | undefined;
  return {
    /** For builds and for whoever reads a scene: nobody sees one half built. */
    inTurn: createInTurn(),
    /** The scene that the app has put on program. The streamer may have picked another one in OBS. */
    sceneOnProgram: () => sceneOnProgram,
    setSceneOnProgram: (id: number) => void (sceneOnProgram = id),

    /** OBS shows this version. */
    record: (row: SceneRow) => void versions.set(row.id, row),
    /** OBS has just been given this version. */
    recordBuild(row: SceneRow): void {
      versions.set(row.id, row);
      builds.set(row.id, row);
      for (const key of visible.keys()) if (key.startsWith(overlayKey(row.id, ''))) visible.delete(key);
    },
    /** The version that the scene was last built from, which tells one build from the next. */
    lastBuild: (sceneId: number) => builds.get(sceneId),
    /** From the service's. A scene of an older run may have its name and nothing else in common. */
    isBuilt: (sceneId: number) => versions.has(sceneId),
    /**
     * False when the scene was edited elsewhere since, or was never built from the service's: what OBS then differs in is
     * no edit of the streamer. Whether an overlay shows is left out, since OBS follows that by itself.
     */
    shows({ id, scene, updatedAt = 0 }: SceneRow): boolean {
      const shown = versions.get(id);
      if (!shown) return false;
      const isNewer = updatedAt > (shown.updatedAt ?? 0);
      return !isNewer || isDeepStrictEqual(withoutVisibility(scene), withoutVisibility(shown.scene));
    },

    /** Whether an overlay shows, as the app has brought it to OBS or taken it from there. */
    visibility: (sceneId: number, sourceId: string) => visible.get(overlayKey(sceneId, sourceId)),
    setVisibility: (sceneId: number, sourceId: string, isVisible: boolean) =>
      void visible.set(overlayKey(sceneId, sourceId), isVisible),
  };
}

export const overlayKey = (sceneId: number, sourceId: string) => `${sceneId}:${sourceId}`;

function withoutVisibility(scene: Scene) {
  return { ...scene, sources: scene.sources.map(({ visible: _visible, ...source }) => source) };
}
