/** Creates scenes in the service from the items that the streamer has chosen in a scene collection of their OBS. */
import type { ApiFetch } from '#protocol/api-result.ts';
import type { ImportedScene, SceneId } from '#protocol/bridge-records.ts';
import type { Scene } from '#shared/scene-schema/scene.ts';
import type { Size } from '#shared/obs-import/canvas-scaling.ts';
import type { ParsedObsCollection, ParsedObsItem } from '#shared/obs-import/parse-collection.ts';
import { toVeskScene } from '#shared/obs-import/to-scene.ts';
import { asText, filledText, listOf, recordOf } from '#shared/outside-data.ts';
import { readImageSize } from './image-size.ts';

const SCENES = '/api/streaming/scenes';

const pathOf = (id: SceneId) => `${SCENES}/${encodeURIComponent(id)}`;

/** A scene of the same name in the service is replaced. */
export async function createScenes(
  collection: ParsedObsCollection,
  selections: readonly unknown[],
  apiFetch: ApiFetch,
): Promise<ImportedScene[]> {
  const idsByName = await fetchSceneIds(apiFetch);
  const results: ImportedScene[] = [];
  for (const selection of selections) {
    const { sceneName, itemIdxs } = recordOf(selection);
    const scene = await sceneFrom(collection, sceneName, listOf(itemIdxs));
    results.push(
      scene
        ? await save(asText(sceneName), scene, idsByName, apiFetch)
        : { scene: asText(sceneName), ok: false, error: 'scene not found' },
    );
  }
  return results;
}

async function sceneFrom(
  { scenes, baseCanvas }: ParsedObsCollection,
  sceneName: unknown,
  itemIdxs: readonly unknown[],
): Promise<Scene | undefined> {
  const items = scenes.find(({ name }) => name === sceneName)?.items;
  if (!items) return undefined;
  const chosen = new Set(itemIdxs);
  const selectedItems = items.filter(
    ({ classification }, index) => chosen.has(index) && (classification === 'browser' || classification === 'image'),
  );
  return toVeskScene({ selectedItems, baseCanvas, imageSizes: await readImageSizes(selectedItems) });
}

async function readImageSizes(items: readonly ParsedObsItem[]): Promise<Map<string, Size>> {
  const sizes = new Map<string, Size>();
  for (const { sourceName, file } of items) {
    const size = file && (await readImageSize(file));
    if (size) sizes.set(sourceName, size);
  }
  return sizes;
}

async function save(
  name: string,
  scene: Scene,
  idsByName: Map<string, SceneId>,
  apiFetch: ApiFetch,
): Promise<ImportedScene> {
  const knownId = idsByName.get(name);
  const { data } = await (knownId === undefined
    ? apiFetch(SCENES, { method: 'POST', body: { name, scene } })
    : apiFetch(pathOf(knownId), { method: 'PUT', body: { name, scene } }));
  const answer = recordOf(data);
  const id = knownId ?? readId(answer.id);
  if (id !== undefined) idsByName.set(name, id);
  if (!answer.ok) return { scene: name, ok: false, error: filledText(answer.error) ?? 'scene not saved' };
  return {
    scene: name,
    ok: true,
    ...(id !== undefined && { id }),
    action: knownId === undefined ? 'created' : 'updated',
  };
}

/** If the service doesn't answer, the result is empty, and the import creates all scenes anew. */
async function fetchSceneIds(apiFetch: ApiFetch): Promise<Map<string, SceneId>> {
  const { data } = await apiFetch(SCENES);
  const ids = new Map<string, SceneId>();
  for (const { name, id } of listOf(recordOf(data).scenes).map(recordOf)) {
    const sceneId = readId(id);
    if (name != null && sceneId !== undefined) ids.set(asText(name), sceneId);
  }
  return ids;
}

function readId(value: unknown): SceneId | undefined {
  return typeof value === 'string' || typeof value === 'number' ? value : undefined;
}

/** The studio shows the service's active scene. */
export async function activateFirst(results: readonly ImportedScene[], apiFetch: ApiFetch): Promise<void> {
  const id = results.find((result) => result.ok && result.id)?.id;
  if (id) await apiFetch(`${pathOf(id)}/activate`, { method: 'POST', body: {} });
}
