/** Writes an overlay into a saved scene collection: a source with its page, and an item that shows the source. */
import type { Result } from '#protocol/result.ts';
import { ALIGN_TOP_LEFT, BOUNDS_SCALE_INNER } from '#shared/obs-import/parse-collection.ts';
import { finiteNumber, isRecord, listOf, recordOf } from '#shared/outside-data.ts';
import { refusal } from '../../bridge/answers.ts';
import type { OverlayBox } from './overlay-source.ts';

type Json = Readonly<Record<string, unknown>>;

export interface InjectedSource {
  readonly sceneName: string;
  /** The caller makes sure that no source of another kind has the same name. */
  readonly inputName: string;
  readonly settings: Json;
  readonly box: OverlayBox;
}

/**
 * "created": the overlay's source is new. "reused": the source existed, but not in the scene. "refreshed": the scene
 * already had it.
 */
export type InjectAction = 'created' | 'reused' | 'refreshed';

export function injectIntoCollection(
  collection: Json,
  { sceneName, inputName, settings, box }: InjectedSource,
): Result<{ collection: Json; action: InjectAction }> {
  if (!Array.isArray(collection.sources)) return refusal('bad_collection');
  const sources: readonly unknown[] = collection.sources;
  const find = (id: string, name: string) =>
    sources.filter(isRecord).find((source) => source.id === id && source.name === name);
  const scene = find('scene', sceneName);
  if (!scene) return refusal('scene_not_found');

  const input = find('browser_source', inputName);
  const newInput = { name: inputName, id: 'browser_source', ...input };
  const changedInput = { ...newInput, settings: { ...recordOf(input?.settings), ...settings } };
  const sceneSettings = recordOf(scene.settings);
  const item = listOf(sceneSettings.items).find((each) => recordOf(each).name === inputName);
  const changedScene = {
    ...scene,
    settings: item ? withItemResized(sceneSettings, item, box) : withNewItem(sceneSettings, inputName, box),
  };

  const changed = sources.map((source) => {
    if (source === scene) return changedScene;
    return source === input ? changedInput : source;
  });
  return {
    ok: true,
    collection: { ...collection, sources: input ? changed : [...changed, changedInput] },
    action: item ? 'refreshed' : input ? 'reused' : 'created',
  };
}

function withItemResized(scene: Json, item: unknown, box: OverlayBox): Json {
  const items = listOf(scene.items).map((each) => (each === item ? { ...recordOf(item), ...boundsOf(box) } : each));
  return { ...scene, items };
}

function withNewItem(scene: Json, name: string, box: OverlayBox): Json {
  const items = listOf(scene.items);
  const place = { pos: { x: box.x, y: box.y }, ...boundsOf(box), scale: { x: 1, y: 1 }, align: ALIGN_TOP_LEFT };
  const item = { name, visible: true, ...place };
  const counter = finiteNumber(scene.id_counter);
  if (counter === undefined) return { ...scene, items: [...items, item] };
  // Without an id here, OBS may give the item the id of another item, and later remove the wrong item.
  const id = Math.max(counter, ...items.map((each) => finiteNumber(recordOf(each).id) ?? 0)) + 1;
  return { ...scene, id_counter: id, items: [...items, { ...item, id }] };
}

const boundsOf = ({ width, height }: OverlayBox) => ({
  bounds: { x: width, y: height },
  bounds_type: BOUNDS_SCALE_INNER,
});
